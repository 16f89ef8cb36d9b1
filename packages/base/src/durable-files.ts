// Makes folders, and flushes files and folders to the disk, so that a loss of power undoes nothing that was written.
import { closeSync, fsyncSync, mkdirSync, openSync } from 'node:fs';
import { errorCode } from './error-text.ts';

/**
 * Makes a folder that only its owner may read, if it does not exist. Missing parent folders are not made: when the
 * player moves the data folder away while the application runs, no empty folder may take its place.
 */
export function makeFolder(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}

/**
 * Flushes a file to the disk. The file is opened for writing, since Windows refuses to flush a file opened only for
 * reading.
 */
export function syncFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Flushes a folder's list of file names to the disk. Windows and some network file systems cannot do that. */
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
