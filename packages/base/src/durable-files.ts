// Writes that outlast a loss of power: a file is flushed before anything relies on it, and so is its folder.
import { closeSync, fsyncSync, mkdirSync, openSync } from 'node:fs';
import { errorCode } from './error-text.ts';

/**
 * Makes a folder that only its owner may read, unless there is one, and never the folder around it: a data directory
 * that was moved away while the application runs could not be put back where a new one lies.
 */
export function makeFolder(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}

/** Opens the file for writing, since Windows flushes no other. */
export function syncFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Makes the names in a folder durable. Windows has no such call, nor have some network file systems. */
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
