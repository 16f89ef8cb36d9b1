// Writes files so that a crash or a loss of power leaves either the whole file or none, as long as files can be renamed.
import { renameSync, unlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { syncFolder } from './durable-files.ts';
import { errorCode } from './error-text.ts';

/** Is told of trouble that did not stop the write. Only the writer of evidence asks, hence the names of the events. */
type Log = (level: 'warn', event: string, fields: Record<string, string>) => void;

/** What Windows answers while another program, such as a virus scanner, has the file open. */
const TRANSIENT_RENAME_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);
/** The waits between the attempts of a rename, in milliseconds. */
const RENAME_RETRY_MS = [10, 20, 40, 80, 100];

/** Writes a file so that its name never stands for half of it. A file that had the name is replaced. */
export function writeFileAtomic(
  path: string,
  bytes: Uint8Array,
  platform: NodeJS.Platform = process.platform,
  log?: Log,
): void {
  const temporary = `${path}.tmp`;
  // A killed process may have left this file, and somebody's link would lead the bytes elsewhere.
  removeTemporary(temporary);
  writeNew(temporary, bytes, log);
  try {
    renameRetrying(temporary, path, platform);
  } catch (error) {
    // A virus scanner can hold a new file for longer than the retries take, and a match's evidence comes only once. So
    // it is written directly, unless the name is taken. A crash during that leaves half a file, which its readers take
    // for damaged.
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
    // The file is written. Only a loss of power could still undo its new name.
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

/** Stops the whole process, so it is only for moments. */
export function sleepBlocking(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/**
 * Writes a file that must not exist yet. When that fails, the half-written file is removed, but never one that was
 * there before.
 */
function writeNew(path: string, bytes: Uint8Array, log?: Log): void {
  try {
    writeFileSync(path, bytes, { mode: 0o600, flag: 'wx', flush: true });
  } catch (error) {
    // When even opening failed, this call has made no file.
    if ((error as NodeJS.ErrnoException).syscall !== 'open') removeTemporary(path, log);
    throw error;
  }
}

/** Removes a temporary or half-written file. It never throws: the write itself matters more. */
function removeTemporary(path: string, log?: Log): void {
  try {
    unlinkSync(path);
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'ENOENT') log?.('warn', 'evidence.temporary-left', { file: basename(path), error: code });
  }
}
