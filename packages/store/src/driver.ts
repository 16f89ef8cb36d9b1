// One synchronous SQLite connection: exact 64-bit integers, kept statements, nested immediate transactions.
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

/** What tells a file from others; undefined when there is none. */
type FileMark = Pick<Stats, 'ino' | 'birthtimeMs'> | undefined;

function markOf(path: string): FileMark {
  return statSync(path, { throwIfNoEntry: false });
}

export class SqliteDriver {
  readonly #database: DatabaseSync;
  readonly #path: string;
  readonly #mark: FileMark;
  readonly #statements = new Map<string, SqliteStatement<unknown>>();
  /** The statements of `lists`. */
  readonly #lists = new Map<string, StatementSync>();
  #isInTransaction = false;
  /** A write has waited in vain for another program's lock, and none has succeeded since. */
  #isLocked = false;
  /** `withoutWaiting` runs. */
  #isInHurry = false;
  #log: WriteAheadLog | null = null;

  constructor(path: string, location: string | URL = path) {
    this.#database = new DatabaseSync(location, { timeout: BUSY_TIMEOUT_MS, readBigInts: true });
    // What a question sorts or gathers on its way never reaches the disk.
    this.#database.exec('PRAGMA foreign_keys = ON; PRAGMA temp_store = MEMORY');
    this.#path = path;
    this.#mark = markOf(path);
  }

  exec(sql: string): void {
    this.#database.exec(sql);
  }

  /** Compiles a statement once; the same text gives the same statement from then on. `Row` names its columns. */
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
   * The rows of a query as lists of their columns: a long answer comes twice as fast as in records. An integer beyond
   * 2^53 - 1 is refused; ask for its text.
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
   * Runs `work` in an immediate transaction. Inside another one it joins that one, without a savepoint:
   * a failure that the outer work survives leaves the inner writes in place.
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
    // Only a write asks for the lock at once.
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
        // SQLite has rolled back by itself, as it does when the disk is full. The first failure is the one to tell.
      }
      throw error;
    } finally {
      this.#isInTransaction = false;
    }
  }

  /** Runs `work`. Where another program has locked the database, it fails at once and does not wait a second. */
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

  /** Waits only once for a lock that stays: a second for each of many writes would freeze the window. */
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

  /** Writes what is stored into a log from now on. Closing folds it into the database. */
  useLog(): void {
    // Not by `transaction`, which looks after the log before it writes.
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

  /** Empties the log, so that nothing deleted is left in it. False when another connection still reads it. */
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
      if (isBusy(error)) throw error;
      // The disk may be full. What does not fit into the database stays in the log, as with SQLite's own checkpoints.
    }
  }

  /** Most systems let an open file be moved or deleted: SQLite would write on, and nobody would find it again. */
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
      // Another file differs in both. One alone proves nothing: some network drives number a file anew, others know no
      // time of birth.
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
  /** No integer beyond 2^53 - 1 has come yet: numbers are read twice as fast as a bigint for every integer. */
  #hasOnlyNumbers: boolean;

  constructor(statement: StatementSync, sql: string, write: <Result>(work: () => Result) => Result) {
    this.#statement = statement;
    this.#write = write;
    // A query can be asked again when a large integer does come.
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

/** Applies `outValue` to every column of a row, in the row itself: lists of rows are long. */
function outRow(row: SqlRow): SqlRow {
  for (const column in row) row[column] = outValue(row[column]!);
  return row;
}
