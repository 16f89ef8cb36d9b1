// Writes files so that a crash or a loss of power never leaves half a file, as long as the system lets files be
// renamed.
import { renameSync, unlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { syncFolder } from './durable-files.ts';
import { errorCode } from './error-text.ts';

/**
 * Called about trouble that did not stop the write. Only the code that writes match evidence passes a log, so the names
 * of the events begin with "evidence".
 */
type Log = (level: 'warn', event: string, fields: Record<string, string>) => void;

/** The error codes that Windows gives while another program, such as a virus scanner, has the file open. */
const TRANSIENT_RENAME_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);
/** The waits between the attempts of a rename, in milliseconds. */
const RENAME_RETRY_MS = [10, 20, 40, 80, 100];

/**
 * Writes the bytes to a temporary file, then gives that file the name `path`. A file that had this name is replaced.
 */
export function writeFileAtomic(
  path: string,
  bytes: Uint8Array,
  platform: NodeJS.Platform = process.platform,
  log?: Log,
): void {
  const temporary = `${path}.tmp`;
  // A process that was killed may have left a file of this name. If the name is a link, the bytes would end up
  // elsewhere.
  removeTemporary(temporary);
  writeNew(temporary, bytes, log);
  try {
    renameRetrying(temporary, path, platform);
  } catch (error) {
    // A virus scanner can keep the new file open for longer than the retries last, and a match's evidence cannot be
    // captured again. So the bytes are written straight to `path`, unless a file stands there. A crash now would leave
    // half a file, which its readers treat as damaged.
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
    // The file is in place. Only a loss of power right now could still undo its new name.
  }
}

/** Renames a file. On Windows this is tried several times, since it fails while another program has the file open. */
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

/** Waits without letting any other code of this process run, so use it only for a fraction of a second. */
export function sleepBlocking(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/**
 * Writes a file that must not exist yet. If writing fails, the half-written file is removed, but never a file that was
 * there before.
 */
function writeNew(path: string, bytes: Uint8Array, log?: Log): void {
  try {
    writeFileSync(path, bytes, { mode: 0o600, flag: 'wx', flush: true });
  } catch (error) {
    // If opening the file failed, this call has made no file, and there is nothing to remove.
    if ((error as NodeJS.ErrnoException).syscall !== 'open') removeTemporary(path, log);
    throw error;
  }
}

/**
 * Removes a temporary or half-written file. A failure to remove it is only logged, so that it cannot stop the write
 * itself.
 */
function removeTemporary(path: string, log?: Log): void {
  try {
    unlinkSync(path);
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'ENOENT') log?.('warn', 'evidence.temporary-left', { file: basename(path), error: code });
  }
}
