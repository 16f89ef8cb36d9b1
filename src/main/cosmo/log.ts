// The log of the Cosmo Gate side, kept beside its store: nothing of it reaches the application's own log.
import type { Log } from '../log/json-lines.ts';

export interface LocalOnlyLog {
  log: Log;
  /** How many lines could not be written. */
  dropped(): number;
}

/** Used until the log is open, and with sample data. */
export const NO_LOCAL_LOG: LocalOnlyLog = { log: () => {}, dropped: () => 0 };
