// Keeps what took a pass over the whole store until anything in the store changes.
import type { SqliteDriver } from '../driver.ts';

interface Kept {
  /** Commits of other connections, and rows that this one has written. */
  others: number;
  own: number;
  answers: Map<string, unknown>;
}

const kept = new WeakMap<SqliteDriver, Kept>();

/** The answer to a question as it was worked out last, or anew after a change. */
export function untilChanged<Answer>(driver: SqliteDriver, question: string, work: () => Answer): Answer {
  // What a transaction has written may yet be rolled back, which changes no counter.
  if (driver.inTransaction()) return work();
  const { others, own } = counters(driver);
  let current = kept.get(driver);
  if (current?.others !== others || current.own !== own) {
    current = { others, own, answers: new Map() };
    kept.set(driver, current);
  }
  if (!current.answers.has(question)) {
    current.answers.set(question, work());
    // The work may have stored its answer, which is no change to what it came from.
    current.own = counters(driver).own;
  }
  return current.answers.get(question) as Answer;
}

/** Another text after each change, by whichever connection. */
export function storeVersion(driver: SqliteDriver): string {
  const { others, own } = counters(driver);
  return `${others} ${own}`;
}

/** What the lists of matches, opponents, ratings and builds are made from, beside what belongs to a match. */
const RECORD_TABLES = ['matches', 'players', 'rating_observations', 'opponent_notes'];

/** A setting that goes with the next change of the record: for what was made from all of it. */
export const RECORD_READING = 'record_reading';

/** From now on this connection counts its changes to the record. */
export function countRecordChanges(driver: SqliteDriver): void {
  driver.exec('CREATE TEMP TABLE IF NOT EXISTS record_changes AS SELECT 0 AS count');
  for (const table of RECORD_TABLES) {
    for (const change of ['INSERT', 'UPDATE', 'DELETE']) {
      driver.exec(`
        CREATE TEMP TRIGGER IF NOT EXISTS ${table}_${change} AFTER ${change} ON ${table}
        BEGIN
          UPDATE record_changes SET count = count + 1;
          DELETE FROM settings WHERE key = '${RECORD_READING}';
        END`);
    }
  }
}

/** Another text after each change of the record; settings and summaries of fights are none. */
export function recordVersion(driver: SqliteDriver): string {
  const { count } = driver.prepare<{ count: number }>('SELECT count FROM record_changes').get()!;
  return `${othersVersion(driver)} ${count}`;
}

function counters(driver: SqliteDriver): { others: number; own: number } {
  const { own } = driver.prepare<{ own: number }>('SELECT total_changes() AS own').get()!;
  return { others: othersVersion(driver), own };
}

/** Another number after each commit of another connection. */
export function othersVersion(driver: SqliteDriver): number {
  return driver.prepare<{ data_version: number }>('PRAGMA data_version').get()!.data_version;
}
