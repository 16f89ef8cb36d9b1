// Writes a database through a log beside it. SQLite's ordinary journal would be simpler, but with it no match could be
// stored while another thread reads all builds, which can take seconds.
import { randomInt } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';

/** How many pages the log may hold before they are written into the database. */
const LOG_PAGES = 1000;

/**
 * Gives the database a new name, a random number, whenever a new log begins. The log holds that name, too, so that
 * `setForeignLogAside` can tell whether a log belongs to the database beside it.
 */
export class WriteAheadLog {
  readonly #database: DatabaseSync;
  readonly #transaction: (work: () => void) => void;
  /**
   * With this many pages in the log, the next write begins a new log. It is 0 at first: the log that SQLite itself
   * creates with a connection's first write would hold no name.
   */
  #limit = 0;

  constructor(database: DatabaseSync, transaction: (work: () => void) => void) {
    this.#database = database;
    this.#transaction = transaction;
    // SQLite would otherwise write the log into the database by itself, and give the new state no name.
    database.exec('PRAGMA wal_autocheckpoint = 0');
  }

  /** Switches the database to a log, if it has none yet. */
  begin(): void {
    // A copy made by `VACUUM INTO` still has the name of the database that it was made from.
    if (this.#ask('journal_mode').journal_mode !== 'wal') this.#nameState();
    this.#database.exec('PRAGMA journal_mode = WAL');
  }

  get isFull(): boolean {
    return this.#pages() >= this.#limit;
  }

  /** Writes the log into the database, and begins a new log. False when other connections still read the old log. */
  renew(checkpoint: 'PASSIVE' | 'TRUNCATE' = 'PASSIVE'): boolean {
    // The first name goes into the database with the checkpoint. The second one begins the new log, which also holds the
    // first.
    this.#nameState();
    const { busy } = this.#ask(`wal_checkpoint(${checkpoint})`);
    this.#nameState();
    // Pages that another connection still reads stay in the log. Then the next attempt waits until there are more.
    this.#limit = this.#pages() + LOG_PAGES;
    return Number(busy) === 0;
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
