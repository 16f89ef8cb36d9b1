// Keeps a data directory to one process. The lock is SQLite's own on a file, which the system lifts with the
// process however it ends; a second launch is heard through a file that it leaves beside the lock.
import { existsSync, mkdirSync, rmSync, unwatchFile, utimesSync, watchFile, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { InstanceClaim } from './shell.ts';

const FOLDER = 'instance';
const LOCK = 'lock';
const SUMMONS = 'summons';
const LEAVING = 'leaving';
const SQLITE_BUSY = 5;
/** Two launches at the same moment are in each other's way for an instant: without patience, neither gets the lock. */
const PATIENCE_MS = 100;
/** How soon a second launch is heard. Looking at one file costs nothing, and works on every file system. */
const LOOK_EVERY_MS = 400;

export function claimInstance(dataDir: string, onSecondLaunch: () => void): InstanceClaim {
  const folder = join(dataDir, FOLDER);
  const summons = join(folder, SUMMONS);
  const leaving = join(folder, LEAVING);
  let lock: DatabaseSync | null = null;
  try {
    // Before the first start, the data directory does not exist either.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    lock = new DatabaseSync(join(folder, LOCK), { timeout: PATIENCE_MS });
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock?.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY)
      return { state: 'second', isLeaving: existsSync(leaving), summon: () => touch(summons) };
    return { state: 'refused', cause: error };
  }
  try {
    rmSync(leaving, { force: true });
  } catch {
    // On Windows, a scanner may have it open: a second launch then waits a little before it is heard.
  }
  watchFile(summons, { persistent: false, interval: LOOK_EVERY_MS }, (now, before) => {
    // An earlier time counts too, as the clock may have been put back. A file without links has been removed.
    if (now.mtimeMs !== before.mtimeMs && now.nlink > 0) onSecondLaunch();
  });
  return {
    state: 'first',
    leave() {
      try {
        writeFileSync(leaving, '');
      } catch {
        // The disk is full. A launch that comes now does not wait for the end, as if the window were still open.
      }
    },
    release() {
      unwatchFile(summons);
      lock.close();
    },
  };
}

/**
 * Sets the file's time to now. A new file stays empty, so that a full disk has room for it. An existing file keeps its
 * content: in a folder that somebody else made, it may be a link to a file of the player's.
 */
function touch(file: string): void {
  if (!existsSync(file)) writeFileSync(file, '');
  const now = new Date();
  utimesSync(file, now, now);
}
