// Puts what an import found into the store, many records at a time: a commit costs more than all that it commits.
import { errorMessage } from '@orvane/base';
import type { SqliteDriver } from '@orvane/store';
import { takeAll } from './take-all.ts';

export interface StoreWrite<Result> {
  /** Does long work ahead of `write`, which does it itself when this failed or was left out. */
  prepare?(): void;
  write(): Result;
  /** Called once the record is safe. */
  done(result: Result): void;
  failed(error: string, cause: unknown): void;
}

/** After so long no further write joins a transaction. */
const TRANSACTION_MS = 4;

type Outcome = { result: unknown } | { cause: unknown };

export class StoreWrites {
  readonly #driver: SqliteDriver;
  readonly #waiting: StoreWrite<unknown>[] = [];
  /** Those among them that have yet to be prepared. */
  readonly #unprepared: StoreWrite<unknown>[] = [];

  constructor(driver: SqliteDriver) {
    this.#driver = driver;
  }

  later<Result>(write: StoreWrite<Result>): void {
    this.#waiting.push(write as StoreWrite<unknown>);
    if (write.prepare !== undefined) this.#unprepared.push(write as StoreWrite<unknown>);
  }

  /** Whether a write waits that takes long. */
  get hasLong(): boolean {
    return this.#unprepared.length > 0;
  }

  flush(): void {
    takeAll(this.steps());
  }

  /** The same in steps: others can have their turn between two transactions. */
  *steps(): Generator<() => void> {
    while (this.#waiting.length > 0) {
      for (const write of this.#unprepared.splice(0)) yield () => prepare(write);
      yield () => this.#writeNext();
    }
  }

  #writeNext(): void {
    const outcomes: Outcome[] = [];
    const areSafe = this.#together(outcomes);
    const writes = this.#waiting.splice(0, outcomes.length || this.#waiting.length);
    // Without a common end each write is tried alone, and tells its own trouble.
    takeAll(writes.map((write, place) => () => settle(write, areSafe ? outcomes[place]! : attempt(write))));
  }

  /** One transaction, in which every write stands or falls alone; false when it came to nothing. */
  #together(outcomes: Outcome[]): boolean {
    const start = performance.now();
    try {
      this.#driver.transaction(() => {
        for (const write of this.#waiting) {
          this.#driver.exec('SAVEPOINT one_write');
          const outcome = attempt(write);
          outcomes.push(outcome);
          if ('cause' in outcome) this.#driver.exec('ROLLBACK TO one_write');
          this.#driver.exec('RELEASE one_write');
          if (performance.now() - start > TRANSACTION_MS) break;
        }
      });
      return true;
    } catch {
      return false;
    }
  }
}

export function writeNow<Result>(write: StoreWrite<Result>): void {
  settle(write as StoreWrite<unknown>, attempt(write as StoreWrite<unknown>));
}

function prepare(write: StoreWrite<unknown>): void {
  try {
    write.prepare?.();
  } catch {
    // The write meets the same trouble, and tells it.
  }
}

function attempt(write: StoreWrite<unknown>): Outcome {
  try {
    return { result: write.write() };
  } catch (cause) {
    return { cause };
  }
}

function settle(write: StoreWrite<unknown>, outcome: Outcome): void {
  if ('cause' in outcome) write.failed(errorMessage(outcome.cause), outcome.cause);
  else write.done(outcome.result);
}
