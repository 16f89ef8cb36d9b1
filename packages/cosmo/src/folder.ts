// The folder that holds everything of the Cosmo Gate side: nobody else may read it, and it can go as a whole.
import { accessSync, chmodSync, existsSync, lstatSync, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { makeFolder, sleepBlocking } from '@orvane/base';

export const LOCAL_ONLY_DIR = 'local-only';
export const COSMO_DATABASE_FILE = 'cosmo.sqlite';

const REMOVAL_RETRIES = 5;
/** Each wait is this much longer than the one before. */
const RETRY_STEP_MS = 100;

export function makeLocalOnly(dataDir: string): string {
  const folder = join(dataDir, LOCAL_ONLY_DIR);
  makeFolder(folder);
  if (process.platform === 'win32') return folder;
  try {
    // A folder that was copied here may be open to other users.
    chmodSync(folder, 0o700);
  } catch {
    // A file system without modes is no reason to stop.
  }
  return folder;
}

/** Tries again while another program holds a file for a moment. Node's own retries give up at once then. */
export function removeLocalOnly(dataDir: string): void {
  // Throws when the data directory was moved away: everything would seem to be removed otherwise.
  accessSync(dataDir);
  const folder = join(dataDir, LOCAL_ONLY_DIR);
  for (let retry = 1; ; retry++) {
    try {
      // The database goes last: when the removal is cut off, the player still sees what is left, and can erase again.
      const database = join(folder, COSMO_DATABASE_FILE);
      for (const path of contentOf(folder)) {
        if (path !== database) rmSync(path, { recursive: true, force: true });
      }
      rmSync(database, { force: true });
      if (!isLink(folder)) rmSync(folder, { recursive: true, force: true });
      return;
    } catch (error) {
      if (retry > REMOVAL_RETRIES) throw error;
      sleepBlocking(retry * RETRY_STEP_MS);
    }
  }
}

/** The paths to remove. If the folder is a link, it may lead to other files of the player: only the store's own go. */
function contentOf(folder: string): string[] {
  const pathsIn = (place: string) =>
    existsSync(place) ? readdirSync(place).map((name) => join(place, name)) : [];
  if (!isLink(folder)) return pathsIn(folder);
  const paths = [...pathsIn(join(folder, 'logs')), ...pathsIn(folder)];
  return paths.filter((path) => basename(path).startsWith('cosmo.'));
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}
