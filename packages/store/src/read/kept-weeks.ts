// Keeps what the matches of past weeks come to, as they seldom change any more: a question then reads only the newest.
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { getSetting, setSetting } from '../settings.ts';
import { wholeText, withChecksum } from './checksums.ts';

/** Something that is read from the matches of one week, and has a JSON form. */
export interface WeekReading<Facts> {
  /** Begins the keys of the settings that hold it. */
  setting: string;
  /**
   * Raise it with every change to what is read, and with a migration that changes what it is read from: what was kept
   * before is then worked out anew.
   */
  revision: number;
  read: (driver: SqliteDriver, weekOf: string | null) => Facts;
  write: (facts: Facts) => string;
}

type Kept = Pick<WeekReading<unknown>, 'setting' | 'revision'>;

export interface MatchWeek {
  /** Null for the matches without a week. */
  weekOf: string | null;
  matches: number;
}

/** The newest week is the last. */
export function matchWeeks(driver: SqliteDriver): MatchWeek[] {
  return driver
    .prepare<MatchWeek>(
      'SELECT week_of AS weekOf, count(*) AS matches FROM matches GROUP BY week_of ORDER BY week_of',
    )
    .all();
}

/** Begins what still holds: a new match changes the number, and any other change deletes what is kept. */
const stampOf = ({ revision }: Kept, { matches }: MatchWeek) => `${revision} ${matches} `;

/** As it was written; null when nothing whole is kept, or the week has changed since. */
export function keptText(context: StoreContext, reading: Kept, week: MatchWeek): string | null {
  if (week.weekOf === null) return null;
  const stamp = stampOf(reading, week);
  const kept = getSetting(context, reading.setting + week.weekOf);
  return kept?.startsWith(stamp) ? wholeText(kept.slice(stamp.length)) : null;
}

export function keepFacts<Facts>(
  context: StoreContext,
  reading: WeekReading<Facts>,
  week: MatchWeek,
  facts: Facts,
): void {
  setSetting(
    context,
    reading.setting + week.weekOf,
    stampOf(reading, week) + withChecksum(reading.write(facts)),
  );
}

/** False when there is nothing to do. */
export function readAhead<Facts>(
  context: StoreContext,
  reading: WeekReading<Facts>,
  week: MatchWeek,
): boolean {
  const { driver } = context;
  const { weekOf } = week;
  if (weekOf === null) return false;
  const stamp = stampOf(reading, week);
  // The text itself is long, and nobody wants it here.
  const kept = driver.prepare('SELECT 1 FROM settings WHERE key = ? AND substr(value, 1, ?) = ?');
  if (kept.get(reading.setting + weekOf, stamp.length, stamp)) return false;
  driver.transaction(() => keepFacts(context, reading, week, reading.read(driver, weekOf)));
  return true;
}

/**
 * What every week comes to, one in each step, the newest first; only those from the given one on, if there is one.
 * What has to be worked out for a past week is kept for the next question.
 */
export function* readWeeks<Facts>(
  context: StoreContext,
  reading: WeekReading<Facts>,
  from: string | null = null,
): Generator<void, Facts[]> {
  const { driver } = context;
  const found: Facts[] = [];
  let mayKeep = true;
  const weeks = matchWeeks(driver).filter(({ weekOf }) => from === null || (weekOf ?? '') >= from);
  const [newest, ...past] = weeks.reverse();
  if (newest) found.push(reading.read(driver, newest.weekOf));
  for (const week of past) {
    yield;
    const kept = keptText(context, reading, week);
    let facts: Facts | null = kept === null ? null : JSON.parse(kept);
    if (facts === null && week.weekOf !== null && mayKeep) {
      try {
        facts = driver.transaction(() => {
          const fresh = reading.read(driver, week.weekOf);
          keepFacts(context, reading, week, fresh);
          return fresh;
        });
      } catch {
        // A locked database or a full disk takes nothing from the answer.
        mayKeep = false;
      }
    }
    found.push(facts ?? reading.read(driver, week.weekOf));
  }
  return found;
}
