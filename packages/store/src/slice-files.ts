// Tells which files are evidence slices, and opens them. Anybody may have put files into the evidence folder.
import { lstatSync, readFileSync, type Stats } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { idOf } from './ids.ts';

/**
 * A slice is named after its match, or after a hash of its bytes if the match is unknown. Further slices of the same
 * match get a number.
 */
const SLICE_NAME = /^(?:(?<matchId>[0-9]{1,19})|unidentified-[0-9a-f]{16})(?:-[0-9]+)?\.pcapng$/;

/** Even the slice of a long match is far smaller. */
const SLICE_MAX_BYTES = 64 * 1024 ** 2;

/**
 * The match id in the name of a slice file; null for a slice of an unknown match, undefined if the file is no slice.
 */
export function matchOfSliceName(name: string): string | null | undefined {
  const groups = SLICE_NAME.exec(name)?.groups;
  if (groups === undefined) return undefined;
  const { matchId = null } = groups;
  return matchId === null || idOf(matchId) !== null ? matchId : undefined;
}

/**
 * Reads a slice. Fails for anything but a regular file of a plausible size: reading a pipe may block, and a device
 * never ends.
 */
export function readSlice(path: string): Buffer {
  requirePlausible(lstatSync(path));
  return readFileSync(path);
}

/** Reads a slice as `readSlice` does, but lets other work go on meanwhile. Used where many slices are read. */
export async function loadSlice(path: string): Promise<Buffer> {
  requirePlausible(await lstat(path));
  return readFile(path);
}

function requirePlausible(file: Stats): void {
  if (!file.isFile()) throw new Error('it is not a regular file');
  if (file.size > SLICE_MAX_BYTES) throw new Error(`it is too large for a slice (${file.size} bytes)`);
}
