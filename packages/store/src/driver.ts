// One synchronous SQLite connection. It reads 64-bit integers exactly, compiles each statement only once, and allows a
// transaction within another one.
import { type Stats, statSync } from 'node:fs';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { errorCode } from '@orvane/base';
import { StoreError } from './errors.ts';
import { WriteAheadLog } from './write-ahead-log.ts';

/** What a column holds when read. An integer beyond 2^53 - 1 is a bigint, any other a number. */
export type SqlValue = null | number | bigint | string | Uint8Array;
export type SqlRow = Record<string, SqlValue>;
/** An INTEGER column as the driver reads it: a number when that is exact, else a bigint. */
export type SqlInteger = number | bigint;

export interface RunResult {
  changes: number;
  lastInsertRowid: SqlInteger;
}

/** How long a statement waits for a lock that another connection holds, in milliseconds. */
const BUSY_TIMEOUT_MS = 1000;

const SQLITE_BUSY = 5;

/** Opens the database at a path, or a private one at ":memory:"; a file that is absent is created. */
export function openDriver(path: string): SqliteDriver {
  return new SqliteDriver(path);
}

/** Opens one more connection to a database that is in use. Fails when it was moved away meanwhile. */
export function openExisting(path: string): SqliteDriver {
  const url = pathToFileURL(path);
  url.searchParams.set('mode', 'rw');
  return new SqliteDriver(path, url);
}

/** What a file is recognised by; undefined when there is no file. */
type FileMark = Pick<Stats, 'ino' | 'birthtimeMs'> | undefined;

function markOf(path: string): FileMark {
  return statSync(path, { throwIfNoEntry: false });
}

export class SqliteDriver {
  readonly #database: DatabaseSync;
  readonly #path: string;
  readonly #mark: FileMark;
  readonly #statements = new Map<string, SqliteStatement<unknown>>();
  /** The compiled statements of `lists`. */
  readonly #lists = new Map<string, StatementSync>();
  #isInTransaction = false;
  /** True after a write has waited in vain for another program's lock, until a write succeeds. */
  #isLocked = false;
  /** True while `withoutWaiting` runs. */
  #isInHurry = false;
  #log: WriteAheadLog | null = null;

  constructor(path: string, location: string | URL = path) {
    this.#database = new DatabaseSync(location, { timeout: BUSY_TIMEOUT_MS, readBigInts: true });
    // Queries that need room for sorting take it from memory, so that no data gets into temporary files.
    this.#database.exec('PRAGMA foreign_keys = ON; PRAGMA temp_store = MEMORY');
    this.#path = path;
    this.#mark = markOf(path);
  }

  exec(sql: string): void {
    this.#database.exec(sql);
  }

  /** Compiles a statement, or returns the one compiled before from the same text. `Row` is the type of its rows. */
  prepare<Row = SqlRow>(sql: string): SqliteStatement<Row> {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = new SqliteStatement(this.#database.prepare(sql), sql, (write) => {
        this.#beforeWrite();
        return this.#write(write);
      });
      this.#statements.set(sql, statement);
    }
    return statement as SqliteStatement<Row>;
  }

  /**
   * The rows of a query as arrays, which are read twice as fast as objects. Fails for an integer beyond 2^53 - 1: the
   * query has to turn such a column into text.
   */
  lists<Row extends readonly SqlValue[]>(sql: string, ...params: SqlValue[]): Row[] {
    let statement = this.#lists.get(sql);
    if (!statement) {
      statement = this.#database.prepare(sql);
      statement.setReadBigInts(false);
      statement.setReturnArrays(true);
      this.#lists.set(sql, statement);
    }
    return statement.all(...bound(params)) as unknown[] as Row[];
  }

  /**
   * Runs `work` in a transaction that may write. Within another transaction, `work` becomes part of it: if `work` fails
   * and the outer work goes on, what `work` has written stays.
   */
  transaction<Result>(work: () => Result): Result {
    this.#beforeWrite();
    return this.#within('BEGIN IMMEDIATE', work);
  }

  /** Runs `work`, which only reads: all its queries see one state of the database, whoever writes meanwhile. */
  snapshot<Result>(work: () => Result): Result {
    return this.#within('BEGIN', work);
  }

  #within<Result>(begin: 'BEGIN' | 'BEGIN IMMEDIATE', work: () => Result): Result {
    if (this.#isInTransaction) return work();
    // Only a transaction that may write takes the lock at once, and may have to wait for it.
    if (begin === 'BEGIN') this.#database.exec(begin);
    else this.#write(() => this.#database.exec(begin));
    this.#isInTransaction = true;
    try {
      const result = work();
      this.#database.exec('COMMIT');
      return result;
    } catch (error) {
      try {
        this.#database.exec('ROLLBACK');
      } catch {
        // SQLite has rolled back already, as it does when the disk is full. The first error is the one to report.
      }
      throw error;
    } finally {
      this.#isInTransaction = false;
    }
  }

  /** Runs `work`. If another program has locked the database, it fails at once instead of waiting for a second. */
  withoutWaiting<Result>(work: () => Result): Result {
    this.#isInHurry = true;
    this.#setTimeout();
    try {
      return work();
    } finally {
      this.#isInHurry = false;
      this.#setTimeout();
    }
  }

  /**
   * Once a write has waited in vain for a lock, the next ones fail at once. Many writes that each wait for a second
   * would freeze the window.
   */
  #write<Result>(work: () => Result): Result {
    try {
      const result = work();
      this.#noteLock(false);
      return result;
    } catch (error) {
      if (isBusy(error) && !this.#isInHurry) this.#noteLock(true);
      throw error;
    }
  }

  #noteLock(isLocked: boolean): void {
    if (isLocked === this.#isLocked) return;
    this.#isLocked = isLocked;
    this.#setTimeout();
  }

  #setTimeout(): void {
    const timeout = this.#isLocked || this.#isInHurry ? 0 : BUSY_TIMEOUT_MS;
    this.#database.exec(`PRAGMA busy_timeout = ${timeout}`);
  }

  /** Whether `transaction` or `snapshot` runs. */
  inTransaction(): boolean {
    return this.#isInTransaction;
  }

  /** From now on, writes go into a log beside the database. Closing the database moves them into it. */
  useLog(): void {
    // Not by `transaction`, which itself renews a full log before it writes.
    const log = new WriteAheadLog(this.#database, (work) => this.#within('BEGIN IMMEDIATE', work));
    try {
      log.begin();
    } catch (error) {
      if (!isBusy(error)) throw error;
      // Another process is opening the database right now, and also begins its log. It soon lets go of the lock, so the
      // next write may wait for it.
      this.#noteLock(false);
    }
    this.#log = log;
  }

  /** Empties the log, so that no deleted data is left in it. False when another connection still reads the log. */
  emptyLog(): boolean {
    return this.#log?.renew('TRUNCATE') ?? true;
  }

  #beforeWrite(): void {
    if (this.#isInTransaction) return;
    this.refuseWhenGone();
    if (!this.#log?.isFull) return;
    try {
      this.#log.renew();
    } catch (error) {
      // In a locked database, the write itself would fail as well, or begin a log that holds no name.
      if (isBusy(error)) throw error;
      // The disk may be full. What does not fit into the database stays in the log, as with SQLite's own checkpoints.
    }
  }

  /**
   * Fails when the database file is gone. Most systems let an open file be moved or deleted, and SQLite would go on
   * writing into a file that nobody finds again.
   */
  refuseWhenGone(): void {
    if (this.#isGone()) {
      throw new StoreError(
        'Database was moved or deleted while Orvane was running; put the data directory back, and Orvane goes on by itself',
        'database-gone',
      );
    }
  }

  #isGone(): boolean {
    try {
      const now = markOf(this.#path);
      // Another file has another number and another time of creation. One difference alone proves nothing: some network
      // drives give a file a new number, others know no time of creation.
      return now?.ino !== this.#mark?.ino && now?.birthtimeMs !== this.#mark?.birthtimeMs;
    } catch {
      // The file cannot be looked at, but it may well be there.
      return false;
    }
  }

  close(): void {
    this.#statements.clear();
    this.#lists.clear();
    this.#database.close();
  }
}

class SqliteStatement<Row = SqlRow> {
  readonly #statement: StatementSync;
  readonly #write: <Result>(work: () => Result) => Result;
  /**
   * True until the statement reads an integer beyond 2^53 - 1. Until then it reads numbers, which is twice as fast as
   * reading every integer as a bigint.
   */
  #hasOnlyNumbers: boolean;

  constructor(statement: StatementSync, sql: string, write: <Result>(work: () => Result) => Result) {
    this.#statement = statement;
    this.#write = write;
    // Only a query may start like this: it can simply run again when such a large integer comes.
    this.#hasOnlyNumbers = sql.startsWith('SELECT');
    statement.setReadBigInts(!this.#hasOnlyNumbers);
  }

  run(...params: SqlValue[]): RunResult {
    const { changes, lastInsertRowid } = this.#write(() => this.#statement.run(...bound(params)));
    return { changes: Number(changes), lastInsertRowid: outValue(lastInsertRowid) as SqlInteger };
  }

  get(...params: SqlValue[]): Row | undefined {
    const row = this.#read(() => this.#statement.get(...bound(params)) as SqlRow | undefined);
    return row && ((this.#hasOnlyNumbers ? row : outRow(row)) as Row);
  }

  all(...params: SqlValue[]): Row[] {
    const rows = this.#read(() => this.#statement.all(...bound(params)) as SqlRow[]);
    if (!this.#hasOnlyNumbers) for (const row of rows) outRow(row);
    return rows as Row[];
  }

  #read<Answer>(read: () => Answer): Answer {
    try {
      return read();
    } catch (error) {
      if (!this.#hasOnlyNumbers || errorCode(error) !== 'ERR_OUT_OF_RANGE') throw error;
      this.#hasOnlyNumbers = false;
      this.#statement.setReadBigInts(true);
      return read();
    }
  }
}

function isBusy(error: unknown): boolean {
  return (error as { errcode?: number }).errcode === SQLITE_BUSY;
}

/** `node:sqlite` binds every number as a real, which a TEXT column or a JSON function would show as "5.0". */
function bound(params: SqlValue[]): SqlValue[] {
  for (let index = 0; index < params.length; index++) {
    const value = params[index];
    if (Number.isSafeInteger(value)) params[index] = BigInt(value as number);
  }
  return params;
}

/** Gives an integer as a number when a number holds it exactly; every other value stays as it is. */
export function outValue(value: SqlValue): SqlValue {
  return typeof value === 'bigint' && value >= -SAFE && value <= SAFE ? Number(value) : value;
}

const SAFE = BigInt(Number.MAX_SAFE_INTEGER);

/** Applies `outValue` to every column of a row. It changes the row itself, because copying long lists would be slow. */
function outRow(row: SqlRow): SqlRow {
  for (const column in row) row[column] = outValue(row[column]!);
  return row;
}
