// Writes files so that a crash or a loss of power leaves either the whole file or none, as long as files can be renamed.
import { renameSync, unlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { syncFolder } from './durable-files.ts';
import { errorCode } from './error-text.ts';

/** Hears of what went wrong on the way to a good end. Only evidence is written with one, so the events are named for it. */
type Log = (level: 'warn', event: string, fields: Record<string, string>) => void;

/** What Windows answers while another program, such as a virus scanner, has the file open. */
const TRANSIENT_RENAME_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);
/** The waits between the attempts of a rename, in milliseconds. */
const RENAME_RETRY_MS = [10, 20, 40, 80, 100];

/** Writes the bytes under this name at once; what stood there is replaced. */
export function writeFileAtomic(
  path: string,
  bytes: Uint8Array,
  platform: NodeJS.Platform = process.platform,
  log?: Log,
): void {
  const temporary = `${path}.tmp`;
  // What a killed process left there, or somebody's link, which would lead the bytes elsewhere.
  removeTemporary(temporary);
  writeNew(temporary, bytes, log);
  try {
    renameRetrying(temporary, path, platform);
  } catch (error) {
    // A scanner can hold a new file for longer than the retries take, and the evidence of a match comes only once. So the
    // bytes are written a second time, if no file stands there yet. Only a crash amid that leaves half a file, which its
    // readers take for a damaged one.
    const file = basename(temporary);
    log?.('warn', 'evidence.rename-failed', { file, error: errorCode(error), fallback: 'direct write' });
    try {
      writeNew(path, bytes);
    } finally {
      removeTemporary(temporary, log);
    }
    return;
  }
  try {
    syncFolder(dirname(path));
  } catch {
    // The file is there all the same.
  }
}

/** Renames a file. Windows refuses that for a moment while another program looks at it. */
export function renameRetrying(
  from: string,
  to: string,
  platform: NodeJS.Platform = process.platform,
  rename: (from: string, to: string) => void = renameSync,
  wait: (ms: number) => void = sleepBlocking,
): void {
  for (const ms of platform === 'win32' ? RENAME_RETRY_MS : []) {
    try {
      rename(from, to);
      return;
    } catch (error) {
      if (!TRANSIENT_RENAME_CODES.has(errorCode(error))) throw error;
      wait(ms);
    }
  }
  rename(from, to);
}

/** Holds up everything: only for moments. */
export function sleepBlocking(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/** Writes a file that must not exist yet. What a failure leaves half-written goes; another's file stays. */
function writeNew(path: string, bytes: Uint8Array, log?: Log): void {
  try {
    writeFileSync(path, bytes, { mode: 0o600, flag: 'wx', flush: true });
  } catch (error) {
    // What could not be opened was not made here.
    if ((error as NodeJS.ErrnoException).syscall !== 'open') removeTemporary(path, log);
    throw error;
  }
}

/** Removes what is no whole file. Never fails: the write around it is what matters. */
function removeTemporary(path: string, log?: Log): void {
  try {
    unlinkSync(path);
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'ENOENT') log?.('warn', 'evidence.temporary-left', { file: basename(path), error: code });
  }
}
