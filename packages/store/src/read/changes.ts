// Tells whether the store has changed since something was read from it.
import type { SqliteDriver } from '../driver.ts';

// ---- The whole store. ----

interface Kept {
  version: string;
  answers: Map<string, unknown>;
}

const kept = new WeakMap<SqliteDriver, Kept>();

/** The answer that `work` gives to `question`. It is remembered until anything in the store changes. */
export function untilChanged<Answer>(driver: SqliteDriver, question: string, work: () => Answer): Answer {
  // Nothing is remembered within a transaction: a rollback would undo the data without changing the version.
  if (driver.inTransaction()) return work();
  const version = storeVersion(driver);
  let current = kept.get(driver);
  if (current?.version !== version) {
    current = { version, answers: new Map() };
    kept.set(driver, current);
  }
  return current.answers.getOrInsertComputed(question, work) as Answer;
}

/** A text that is different after each change, whichever connection made it. */
export function storeVersion(driver: SqliteDriver): string {
  const { own } = driver.prepare<{ own: number }>('SELECT total_changes() AS own').get()!;
  return `${othersVersion(driver)} ${own}`;
}

/** A number that is different after each commit of another connection. */
function othersVersion(driver: SqliteDriver): number {
  return driver.prepare<{ data_version: number }>('PRAGMA data_version').get()!.data_version;
}

// ---- The record, and each week of it. ----

/** SQL for the thing that a changed row marks as changed. `row` is the trigger's name for that row, "old" or "new". */
type Marked = (row: string) => string;

/** The mark for all that the lists of matches, opponents, ratings and builds are made from. */
const RECORD = "'record'";
const record: Marked = () => RECORD;
const ownWeek: Marked = (row) => `coalesce(${row}.week_of, '')`;
const weekOfMatch: Marked = (row) =>
  `coalesce((SELECT week_of FROM matches WHERE match_id = ${row}.match_id), '')`;

/** What is marked as changed when a row of each table changes. */
const CHANGED_BY: Record<string, Marked[]> = {
  matches: [record, ownWeek],
  match_players: [record, weekOfMatch],
  match_units: [record, weekOfMatch],
  match_fight_state: [weekOfMatch],
  match_fight_units: [weekOfMatch],
  players: [record],
  rating_observations: [record],
  opponent_notes: [record],
};

const ROWS = { INSERT: ['new'], UPDATE: ['old', 'new'], DELETE: ['old'] };

/**
 * Makes this connection mark whatever it changes from now on. Marks are random and never come twice, so that data read
 * before a rollback is not taken for the data after it.
 */
export function markChanges(driver: SqliteDriver): void {
  driver.exec('CREATE TEMP TABLE IF NOT EXISTS changes (what TEXT PRIMARY KEY, mark TEXT NOT NULL)');
  for (const [table, marked] of Object.entries(CHANGED_BY)) {
    for (const [change, rows] of Object.entries(ROWS)) {
      const changed = new Set(rows.flatMap((row) => marked.map((what) => what(row))));
      // Not `INSERT OR REPLACE`: inside a trigger, SQLite follows the conflict rule of the statement that fired the
      // trigger.
      const marks = Array.from(
        changed,
        (what) => `DELETE FROM changes WHERE what = ${what};
          INSERT INTO changes VALUES (${what}, hex(randomblob(8)));`,
      );
      driver.exec(
        `CREATE TEMP TRIGGER IF NOT EXISTS ${table}_${change} AFTER ${change} ON ${table}
         BEGIN ${marks.join(' ')} END`,
      );
    }
  }
}

/**
 * A text that is different after each change of the record. Settings and fights do not count: an import stores its
 * fights a few at a time, and the screens would ask again each time.
 */
export function recordVersion(driver: SqliteDriver): string {
  const change = driver.prepare<{ mark: string }>(`SELECT mark FROM changes WHERE what = ${RECORD}`).get();
  return `${othersVersion(driver)} ${change?.mark ?? ''}`;
}

/**
 * Gives each week a text that is different after each change of its matches or their fights. Null stands for the
 * matches without a week.
 */
export function weekVersions(driver: SqliteDriver): (weekOf: string | null) => string {
  const changes = driver.prepare<{ what: string; mark: string }>('SELECT what, mark FROM changes').all();
  const marks = new Map(changes.map(({ what, mark }) => [what, mark]));
  const others = othersVersion(driver);
  return (weekOf) => `${others} ${marks.get(weekOf ?? '') ?? ''}`;
}
