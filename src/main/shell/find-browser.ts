// Finds the browsers of the Chromium family on this computer: in their usual places, on PATH, then where the player says
// that one lies, for a computer on which no other is found. Any of them can show the window; the first that starts and is
// new enough does.
import { posix, win32 } from 'node:path';
import type { UserSystem } from './user-system.ts';

type Computer = Pick<UserSystem, 'platform' | 'env' | 'home' | 'isFile'>;

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
];
const WINDOWS_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'];

const MAC_PROGRAMS = ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser'].map(
  (name) => `Applications/${name}.app/Contents/MacOS/${name}`,
);

const LINUX_PROGRAMS = [
  '/opt/google/chrome/chrome',
  '/opt/microsoft/msedge/msedge',
  '/usr/bin/chromium',
  '/snap/bin/chromium',
  '/usr/bin/chromium-browser',
  '/opt/brave.com/brave/brave',
];

const NAMES_ON_PATH = [
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'microsoft-edge',
  'microsoft-edge-stable',
  'msedge',
  'chromium',
  'chromium-browser',
  'brave-browser',
  'brave',
];

/** The programs to try, in this order, each once. */
export function findBrowsers(computer: Computer, named: string | null): string[] {
  const places = [...usualPlaces(computer), ...onPath(computer), ...(named ? [named] : [])];
  return [...new Set(places)].filter((path) => computer.isFile(path));
}

function usualPlaces({ platform, env, home }: Computer): string[] {
  if (platform === 'win32') {
    const folders = WINDOWS_FOLDERS.map((name) => env[name]).filter((folder) => folder !== undefined);
    return WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => win32.join(folder, program)));
  }
  if (platform === 'darwin')
    return MAC_PROGRAMS.flatMap((program) => ['/', home].map((folder) => posix.join(folder, program)));
  return LINUX_PROGRAMS;
}

function onPath({ platform, env }: Computer): string[] {
  const { delimiter, join } = platform === 'win32' ? win32 : posix;
  const ending = platform === 'win32' ? '.exe' : '';
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder !== '');
  return NAMES_ON_PATH.flatMap((name) => folders.map((folder) => join(folder, name + ending)));
}
