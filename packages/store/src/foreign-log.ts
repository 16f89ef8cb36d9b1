// Keeps the write-ahead log of a lost database away from the copy that a player put in its place.
import { closeSync, existsSync, openSync, readSync, renameSync } from 'node:fs';

/** Where the header says how the file is written and read: 1 for a rollback journal, 2 for a write-ahead log. */
const MODES_OFFSET = 18;
const ROLLBACK_JOURNAL = 1;

/**
 * A killed process leaves its log beside the database, and SQLite would write it into whatever file lies there next.
 * A database that uses a log says so in its header before the log is made, so a log beside any other is foreign.
 */
export function setForeignLogAside(databasePath: string): void {
  const log = `${databasePath}-wal`;
  // In this order: another process may be about to turn its new database to a log.
  if (existsSync(log) && modesOf(databasePath).every((mode) => mode === ROLLBACK_JOURNAL))
    renameSync(log, `${log}.foreign`);
}

function modesOf(databasePath: string): Uint8Array {
  const modes = new Uint8Array(2);
  if (!existsSync(databasePath)) return modes;
  const file = openSync(databasePath, 'r');
  try {
    readSync(file, modes, 0, modes.length, MODES_OFFSET);
  } finally {
    closeSync(file);
  }
  return modes;
}
