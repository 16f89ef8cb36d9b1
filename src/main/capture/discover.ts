// Finds the installed capture program.

import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { type CommandRunner, regQueryValue, regReadString, runCommand } from '@orvane/base';
import type { DiscoveryResult, DumpcapLocation } from './types.ts';

/** What discovery reads of the system. */
export interface DiscoveryEnv {
  platform: NodeJS.Platform;
  /**
   * On Windows, only `process.env` itself finds a name in any letters. A copy of it has the name as a shell wrote it,
   * such as `Path` or `PATH`, so both are looked up.
   */
  env: NodeJS.ProcessEnv;
  homeDir: string;
  isExecutable: (path: string) => Promise<boolean>;
  run: CommandRunner;
}

const MAC_BUNDLE_DUMPCAP = '/Applications/Wireshark.app/Contents/MacOS/dumpcap';
const MAC_HOME_BUNDLE_SUFFIX = 'Applications/Wireshark.app/Contents/MacOS/dumpcap';
const WINDOWS_WIRESHARK_KEYS = [
  'HKLM\\SOFTWARE\\WOW6432Node\\Wireshark',
  'HKLM\\SOFTWARE\\Wireshark',
] as const;
const WINDOWS_INSTALL_DIR_VALUE = 'InstallDir';

export function defaultDiscoveryEnv(): DiscoveryEnv {
  return {
    platform: process.platform,
    env: process.env,
    homeDir: homedir(),
    isExecutable: isExecutableFile,
    run: runCommand,
  };
}

export async function discoverDumpcap(replacements: Partial<DiscoveryEnv> = {}): Promise<DiscoveryResult> {
  const system = { ...defaultDiscoveryEnv(), ...replacements };
  const { platform } = system;
  const tried: string[] = [];
  for await (const place of placesToTry(system, tried)) {
    tried.push(place.path);
    if (await system.isExecutable(place.path)) return { platform, found: place, tried };
  }
  return { platform, found: null, tried };
}

/** The places in the order in which they are tried. A registry key that names no folder is added to `tried` here. */
async function* placesToTry(
  { platform, env, homeDir, run }: DiscoveryEnv,
  tried: string[],
): AsyncGenerator<DumpcapLocation, void> {
  if (platform === 'darwin') {
    yield { path: MAC_BUNDLE_DUMPCAP, source: 'bundle' };
    yield { path: posix.join(homeDir, MAC_HOME_BUNDLE_SUFFIX), source: 'home-bundle' };
  }
  if (platform === 'win32') {
    for (const folder of programFilesFolders(env))
      yield { path: win32.join(folder, 'Wireshark', 'dumpcap.exe'), source: 'program-files' };
    for (const key of WINDOWS_WIRESHARK_KEYS) {
      const folder = await readInstallDir(run, key);
      if (folder) yield { path: win32.join(folder, 'dumpcap.exe'), source: 'registry' };
      else tried.push(`${key}\\${WINDOWS_INSTALL_DIR_VALUE}`);
    }
  }
  for (const path of pathCandidates(platform, env)) yield { path, source: 'path' };
}

function programFilesFolders(env: NodeJS.ProcessEnv): string[] {
  const value = (name: string) => env[name] ?? env[name.toUpperCase()];
  const folders = new Map<string, string>();
  for (const folder of [
    value('ProgramW6432'),
    value('ProgramFiles') ?? 'C:\\Program Files',
    value('ProgramFiles(x86)'),
  ]) {
    if (folder && !folders.has(folder.toLowerCase())) folders.set(folder.toLowerCase(), folder);
  }
  return [...folders.values()];
}

/** Folders that npm adds to PATH. None holds Dumpcap, so the player need not read that they were tried. */
const NPM_FOLDER = /[\\/]node_modules([\\/]|$)/;

function pathCandidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  const { join, delimiter } = platform === 'win32' ? win32 : posix;
  const program = platform === 'win32' ? 'dumpcap.exe' : 'dumpcap';
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter);
  const own = folders.filter((folder) => folder !== '' && !NPM_FOLDER.test(folder));
  return [...new Set(own.map((folder) => join(folder, program)))];
}

/** The install folder that a Wireshark key names; null or empty when it names none. */
async function readInstallDir(run: CommandRunner, key: string): Promise<string | null> {
  const read = await regReadString(run, key, WINDOWS_INSTALL_DIR_VALUE);
  // PowerShell did not answer. The registry tool still may, though it can garble letters.
  if (read.state === 'failed') return regQueryValue(run, key, WINDOWS_INSTALL_DIR_VALUE);
  return read.state === 'found' ? read.value : null;
}

export async function isExecutableFile(path: string): Promise<boolean> {
  try {
    await access(path, process.platform === 'win32' ? constants.R_OK : constants.X_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}
