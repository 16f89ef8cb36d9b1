// Writes that outlast a loss of power: a file is flushed before anything relies on it, and so is its folder.
import { closeSync, fsyncSync, mkdirSync, openSync } from 'node:fs';
import { errorCode } from './error-text.ts';

/**
 * Makes a folder that only its owner may read, if it does not exist. The folder around it is never made: after a data
 * folder was moved away while the application runs, an empty new one would stand in its place.
 */
export function makeFolder(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}

/** Flushes a file to the disk. It is opened for writing, since Windows flushes a file only then. */
export function syncFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Flushes the names of the files in a folder. Windows cannot do that, nor can some network file systems. */
export function syncFolder(path: string): void {
  if (process.platform === 'win32') return;
  const folder = openSync(path, 'r');
  try {
    fsyncSync(folder);
  } catch (error) {
    if (errorCode(error) !== 'EINVAL') throw error;
  } finally {
    closeSync(folder);
  }
}
