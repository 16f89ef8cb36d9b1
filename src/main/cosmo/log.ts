// The log of the Cosmo Gate side, kept beside its store: nothing of it reaches the application's own log.
import { appendFileSync, chmodSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '@orvane/base';
import { LOCAL_ONLY_DIR } from '@orvane/cosmo';
import { cleanFields, endsMidLine, fileLine, type Log } from '../log/json-lines.ts';

export interface LocalOnlyLog {
  log: Log;
  /** How many lines could not be written. Only tests ask so far. */
  dropped(): number;
}

/** Used until the log is open, and with sample data. */
export const NO_LOCAL_LOG: LocalOnlyLog = { log: () => {}, dropped: () => 0 };

const COSMO_LOG_DIR = 'logs';
const COSMO_LOG_FILE = 'cosmo.jsonl';
const OLDER_FILE = 'cosmo.1.jsonl';
const MAX_BYTES = 1024 * 1024;

/**
 * The folder is made anew for each line if need be: erasing everything removes it, and a `JsonLinesLogger` would then
 * lose the next lines.
 */
export function openLocalOnlyLog(dataDir: string, now: () => Date = () => new Date()): LocalOnlyLog {
  const folder = join(dataDir, LOCAL_ONLY_DIR, COSMO_LOG_DIR);
  const path = join(folder, COSMO_LOG_FILE);
  let dropped = 0;
  return {
    log: (level, event, fields = {}) => {
      try {
        const line = fileLine({ ts: now().toISOString(), level, event, fields: cleanFields(fields) });
        makeFolder(join(dataDir, LOCAL_ONLY_DIR));
        makeFolder(folder);
        rotate(path, join(folder, OLDER_FILE));
        // A disk that was full may have left half a line.
        const text = endsMidLine(path) ? `\n${line}` : line;
        appendFileSync(path, text, { mode: 0o600 });
        // The mode above is that of a new file: this one may have been copied here.
        if (process.platform !== 'win32') chmodSync(path, 0o600);
      } catch {
        // A log that can't be written has nowhere to tell so but this count.
        dropped += 1;
      }
    },
    dropped: () => dropped,
  };
}

function rotate(path: string, older: string): void {
  try {
    if (statSync(path).size > MAX_BYTES) renameSync(path, older);
  } catch {
    // There is no file yet, or it can't be moved: then it grows on.
  }
}
