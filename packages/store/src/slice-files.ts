// Tells which files are evidence slices, and opens them. Anybody may have put files into the evidence folder.
import { lstatSync, readFileSync, type Stats } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { idOf } from './ids.ts';

/** A slice is named by its match, or by its bytes while no match is known; further ones of the same are numbered. */
const SLICE_NAME = /^(?:(?<matchId>[0-9]{1,19})|unidentified-[0-9a-f]{16})(?:-[0-9]+)?\.pcapng$/;

/** Far more than the slice of a long match has. */
const SLICE_MAX_BYTES = 64 * 1024 ** 2;

/** The match that a file name stands for, null for one that was not known; undefined when it is no slice's name. */
export function matchOfSliceName(name: string): string | null | undefined {
  const groups = SLICE_NAME.exec(name)?.groups;
  if (groups === undefined) return undefined;
  const { matchId = null } = groups;
  return matchId === null || idOf(matchId) !== null ? matchId : undefined;
}

/** Fails for anything but a regular file of a plausible size: a pipe holds up whoever reads it, and a device never ends. */
export function readSlice(path: string): Buffer {
  requirePlausible(lstatSync(path));
  return readFileSync(path);
}

/** Reads a slice as `readSlice` does, but lets other work go on meanwhile: for reading many of them. */
export async function loadSlice(path: string): Promise<Buffer> {
  requirePlausible(await lstat(path));
  return readFile(path);
}

function requirePlausible(file: Stats): void {
  if (!file.isFile()) throw new Error('it is not a regular file');
  if (file.size > SLICE_MAX_BYTES) throw new Error(`it is too large for a slice (${file.size} bytes)`);
}
