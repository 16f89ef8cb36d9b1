// Keeps what all past weeks come to together: a question about all matches then reads one text instead of hundreds.
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { setSetting } from '../settings.ts';

/** Something that is made from all matches before a week, or from what was seen before it. */
export interface PastReading {
  /** Begins the key of the setting that holds it, which ends with the first week that is not in it. */
  setting: string;
  /** Raise it with every change to what is read, or how it is written. */
  revision: number;
}

export interface KeptPast {
  /** The start of the first week that is not in it. */
  until: string;
  text: string;
}

/** The players' ratings, each with what its sightings tell together. */
export const PAST_RATINGS = 'past_ratings.';

/** The newest week that has matches; null when none of them has one. */
export function newestWeek(driver: SqliteDriver): string | null {
  return driver.prepare<{ weekOf: string | null }>('SELECT max(week_of) AS weekOf FROM matches').get()!
    .weekOf;
}

/** As it was written; null when nothing is kept, or something in it has changed since. */
export function keptPast({ driver }: StoreContext, reading: PastReading): KeptPast | null {
  const row = driver
    .prepare<{ key: string; value: string }>(
      'SELECT key, value FROM settings WHERE key > ? AND key < ? ORDER BY key DESC LIMIT 1',
    )
    .get(...keysOf(reading.setting));
  if (!row) return null;
  const until = row.key.slice(reading.setting.length);
  // The newest matches were deleted.
  if (until > (newestWeek(driver) ?? '')) return null;
  const stamp = stampOf(driver, reading, until);
  return row.value.startsWith(stamp) ? { until, text: row.value.slice(stamp.length) } : null;
}

export function keepPast(context: StoreContext, reading: PastReading, { until, text }: KeptPast): void {
  const { driver } = context;
  driver.transaction(() => {
    driver.prepare('DELETE FROM settings WHERE key > ? AND key < ?').run(...keysOf(reading.setting));
    setSetting(context, reading.setting + until, stampOf(driver, reading, until) + text);
  });
}

/** Begins what still holds: a new match changes the number, and any other change deletes what is kept. */
function stampOf(driver: SqliteDriver, { revision }: PastReading, until: string): string {
  const { matches } = driver
    .prepare<{ matches: number }>(
      'SELECT (SELECT count(*) FROM matches) - (SELECT count(*) FROM matches WHERE week_of >= ?) AS matches',
    )
    .get(until)!;
  return `${revision} ${matches} `;
}

/** SQL that deletes what is kept of a past that holds the given time: a column with a week or an instant. */
export function forgetPastSql(setting: string, time: string): string {
  const [first, last] = keysOf(setting);
  return `DELETE FROM settings WHERE key > '${first}' || coalesce(${time}, '') AND key < '${last}';`;
}

/** Between these two lie the keys of a setting that begins with the given text and goes on with a week. */
function keysOf(setting: string): [after: string, before: string] {
  return [setting, `${setting}~`];
}
