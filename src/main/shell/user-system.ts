// What the system knows of its user: where their files are kept and which languages they read.
import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { posix, win32 } from 'node:path';
import { type CommandRunner, regQueryValue, regReadString, runCommand } from '@orvane/base';

export interface UserSystem {
  platform: string;
  env: Readonly<Record<string, string | undefined>>;
  home: string;
  run: CommandRunner;
  /** What a file holds, or an empty text when it cannot be read. */
  contents(path: string): string;
  isFile(path: string): boolean;
}

export const thisUser: UserSystem = {
  platform: process.platform,
  env: process.env,
  home: homedir(),
  run: runCommand,
  contents: (path) => {
    try {
      return readFileSync(path, 'utf8');
    } catch {
      return ''; // A system that never wrote the file has only its defaults.
    }
  },
  isFile: (path) => existsSync(path) && statSync(path).isFile(),
};

const SHELL_FOLDERS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
const WINDOWS_LANGUAGES = 'HKCU\\Control Panel\\International\\User Profile';
const ANSWERS_WITHIN_MS = 2_000;

/** The folder in which this user's applications keep their data. */
export function applicationData({ platform, env, home }: UserSystem): string {
  if (platform === 'win32') return env.APPDATA || win32.join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support');
  return env.XDG_CONFIG_HOME || posix.join(home, '.config');
}

/** The folder for files that an application can do without. */
export function cacheFolder({ platform, env, home }: UserSystem): string {
  if (platform === 'win32') return env.LOCALAPPDATA || win32.join(home, 'AppData', 'Local');
  if (platform === 'darwin') return posix.join(home, 'Library', 'Caches');
  return env.XDG_CACHE_HOME || posix.join(home, '.cache');
}

/**
 * The folder for files that are deleted right after their use. On Linux it lies in memory, so that a message about a
 * full disk can still be shown.
 */
export function passingFolder({ platform, env }: UserSystem): string {
  const inMemory = platform === 'linux' ? env.XDG_RUNTIME_DIR : undefined;
  return inMemory && mayWriteIn(inMemory) ? inMemory : tmpdir();
}

/** After `su`, the environment still names the folder of the user before, where this user may not write. */
function mayWriteIn(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

export async function documentsFolder(user: UserSystem): Promise<string> {
  const { platform, home, run, contents } = user;
  if (platform === 'win32') {
    const read = await regReadString(run, SHELL_FOLDERS, 'Personal');
    return (read.state === 'found' && read.value) || win32.join(home, 'Documents');
  }
  if (platform === 'linux') {
    const folders = contents(posix.join(applicationData(user), 'user-dirs.dirs'));
    const named = /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(folders)?.[1];
    if (named) return named.replace('$HOME', home);
  }
  return posix.join(home, 'Documents');
}

/** Language tags as the system writes them, "zh-TW" or "zh_TW", the first choice first; none when it names none. */
export async function systemLanguages({ platform, env, run }: UserSystem): Promise<string[]> {
  if (platform === 'win32') {
    const tags = await regQueryValue(run, WINDOWS_LANGUAGES, 'Languages');
    // The two characters that the registry's program writes between the items of a list.
    return (tags ?? '').split('\\0').filter(Boolean);
  }
  if (platform === 'darwin') {
    const { stdout } = await run('defaults', ['read', '-g', 'AppleLanguages'], ANSWERS_WITHIN_MS);
    return [...stdout.matchAll(/[\w-]{2,}/g)].map(([tag]) => tag);
  }
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
  return [...(env.LANGUAGE ?? '').split(':'), locale]
    .map((name) => name.replace(/[.@].*$/, ''))
    .filter((name) => name !== '' && name !== 'C' && name !== 'POSIX');
}
