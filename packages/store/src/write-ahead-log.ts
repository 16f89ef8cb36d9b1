// Writes a database through a log beside it. SQLite's ordinary journal would be simpler, but with it a match takes twice as
// long to store.
import { randomInt } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';

/** How many pages the log may hold before they are written into the database. */
const LOG_PAGES = 1000;

/**
 * Each state of the database that a log continues has a name of its own, and the log begins with that name. So the log
 * of a lost database is told from that of the copy in its place (`setForeignLogAside`).
 */
export class WriteAheadLog {
  readonly #database: DatabaseSync;
  readonly #transaction: (work: () => void) => void;
  /** With so many pages in the log, the next write begins another; the first write of a connection always does. */
  #limit = 0;

  constructor(database: DatabaseSync, transaction: (work: () => void) => void) {
    this.#database = database;
    this.#transaction = transaction;
    // SQLite would otherwise write the log into the database by itself, and give the new state no name.
    database.exec('PRAGMA wal_autocheckpoint = 0');
  }

  /** Turns the database to a log, if it has none yet. */
  begin(): void {
    // A copy made by `VACUUM INTO` still bears the name of the state that it was made from.
    if (this.#ask('journal_mode').journal_mode !== 'wal') this.#nameState();
    this.#database.exec('PRAGMA journal_mode = WAL');
  }

  get isFull(): boolean {
    return this.#pages() >= this.#limit;
  }

  /** Folds the log into the database, and begins another. False when others still read what the log held. */
  renew(checkpoint: 'PASSIVE' | 'TRUNCATE' = 'PASSIVE'): boolean {
    // A checkpoint syncs the log, and so does the next commit: the names need not wait for the disk.
    this.#database.exec('PRAGMA synchronous = NORMAL');
    try {
      // One name for the database as it will then be, and one that begins the new log with it.
      this.#nameState();
      const { busy } = this.#ask(`wal_checkpoint(${checkpoint})`);
      this.#nameState();
      // Pages are left over while another connection reads them. Then the next try waits for more.
      this.#limit = this.#pages() + LOG_PAGES;
      return Number(busy) === 0;
    } finally {
      this.#database.exec('PRAGMA synchronous = FULL');
    }
  }

  #pages(): number {
    const { log, checkpointed } = this.#ask('wal_checkpoint(NOOP)');
    return Number(log) - Number(checkpointed);
  }

  /** Keeps a new name, and the one before it, in the two fields that SQLite leaves to applications. */
  #nameState(): void {
    this.#transaction(() => {
      const { user_version } = this.#ask('user_version');
      this.#database.exec(
        `PRAGMA application_id = ${user_version}; PRAGMA user_version = ${randomInt(1, 2 ** 31)}`,
      );
    });
  }

  #ask(pragma: string) {
    return this.#database.prepare(`PRAGMA ${pragma}`).get()!;
  }
}
