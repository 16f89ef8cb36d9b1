// The sums behind all statistics, week by week.
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { getSetting, setSetting } from '../settings.ts';
import { FACED_PLAYERS } from './faced-players.ts';
import {
  factsIn,
  keepFacts,
  keptText,
  type MatchWeek,
  matchWeeks,
  readAhead,
  type WeekReading,
} from './kept-weeks.ts';
import { addedUp, type Named, writeTables } from './tables.ts';
import { othersVersion, untilChanged } from './unchanged.ts';
import { sumUpWeek, type WeekSums } from './week-sums.ts';

const SUMS: WeekReading<WeekSums> = {
  setting: 'week_sums.',
  revision: 2,
  read: sumUpWeek,
  write: writeTables,
};

/** The kept sums as they were read last. Reading them all takes longer than anything that is asked of them. */
const known = new WeakMap<SqliteDriver, Map<string | null, { text: string; sums: WeekSums }>>();

function keptSums(context: StoreContext, week: MatchWeek): WeekSums | null {
  const text = keptText(context, SUMS, week);
  if (text === null) return null;
  const weeks = known.getOrInsertComputed(context.driver, () => new Map());
  const last = weeks.get(week.weekOf);
  if (last?.text === text) return last.sums;
  const sums = factsIn<WeekSums>(text);
  if (sums !== null) weeks.set(week.weekOf, { text, sums });
  return sums;
}

/** Makes the next questions quick: each step reads the kept sums of a week. */
export function* readKeptSums(context: StoreContext): Generator<void, void> {
  for (const week of matchWeeks(context.driver).slice(0, -1)) {
    keptSums(context, week);
    yield;
  }
}

/**
 * The sums of every week that has matches, the oldest first; null names the matches without a week. They show one state
 * of the store, so an answer is made from what one call gives.
 */
export function summedWeeks(context: StoreContext): ReadonlyMap<string | null, WeekSums> {
  const { driver } = context;
  return untilChanged(driver, 'sums', () => {
    const version = othersVersion(driver);
    const fresh: [MatchWeek, WeekSums][] = [];
    const sums = driver.snapshot(() => {
      const weeks = matchWeeks(driver);
      return weeks.map((week): [string | null, WeekSums] => {
        const kept = keptSums(context, week);
        if (kept !== null) return [week.weekOf, kept];
        const summed = sumUpWeek(driver, week.weekOf);
        if (week !== weeks.at(-1) && week.weekOf !== null) fresh.push([week, summed]);
        return [week.weekOf, summed];
      });
    });
    try {
      if (fresh.length > 0) {
        driver.transaction(() => {
          // What another program stored in the meantime may be missing in them.
          if (othersVersion(driver) !== version) return;
          for (const [week, summed] of fresh) keepFacts(context, SUMS, week, summed);
        });
      }
    } catch {
      // A locked database or a full disk takes nothing from the answer. The sums are written with the next one.
    }
    return new Map(sums);
  });
}

/** The sums of the week asked for; of all with null. */
export function sumsOf(context: StoreContext, weekOf: string | null): WeekSums[] {
  const weeks = summedWeeks(context);
  return weekOf === null ? [...weeks.values()] : [weeks.get(weekOf)].filter((sums) => sums !== undefined);
}

/** A unit's name by the stored matches, else by the catalog. */
export function unitNames(context: StoreContext): (templateId: number) => string | null {
  const names = untilChanged(context.driver, 'names', () => {
    const weeks = [...summedWeeks(context).values()];
    return addedUp<number, Named>(
      weeks.flatMap(({ self, opponent, otherNames }) => [self.units, opponent.units, otherNames]),
    );
  });
  return (templateId) => names.get(templateId)?.name ?? context.unitName(templateId);
}

// ---- Ahead of the questions. ----

const LAST_FIGHT_WEEK = 'last_fight_week';

/**
 * To be called for each match whose fight was recorded, the last thing that is stored of it. The first one of another
 * week has the last one's summed up, so that questions never find many weeks to read.
 */
export function fightRecorded(context: StoreContext, matchId: bigint): void {
  const { driver } = context;
  try {
    const match = driver
      .prepare<{ weekOf: string | null }>('SELECT week_of AS weekOf FROM matches WHERE match_id = ?')
      .get(matchId);
    const weekOf = match?.weekOf ?? null;
    const last = getSetting(context, LAST_FIGHT_WEEK);
    if (weekOf === null || weekOf === last) return;
    driver.transaction(() => {
      const { matches } = driver
        .prepare<{ matches: number }>('SELECT count(*) AS matches FROM matches WHERE week_of = ?')
        .get(last)!;
      sumUpAhead(context, { weekOf: last, matches });
      setSetting(context, LAST_FIGHT_WEEK, weekOf);
    });
  } catch {
    // The fight is safe all the same. The next one tries again.
  }
}

/** Makes what is missing of the past weeks, by a repair, say: one of them in each step. */
export function* sumUpPastWeeks(context: StoreContext): Generator<void, void> {
  for (const week of matchWeeks(context.driver).slice(0, -1)) if (sumUpAhead(context, week)) yield;
}

/** False when there is nothing to do. */
function sumUpAhead(context: StoreContext, week: MatchWeek): boolean {
  const isSummed = readAhead(context, SUMS, week);
  return readAhead(context, FACED_PLAYERS, week) || isSummed;
}

/**
 * From now on every change that this connection makes to a stored match, or to its fight, deletes what is kept of
 * its week in the same transaction. A change to nothing but the players or units has to come with a new `updated_at`.
 */
export function installWeekTriggers(driver: SqliteDriver): void {
  driver.exec(`
    CREATE TEMP TRIGGER IF NOT EXISTS match_changed
    AFTER UPDATE OF week_of, status, conflict, mode, issues, holds, self_team, winner_team, updated_at ON matches
    BEGIN
      DELETE FROM settings WHERE key IN (
        '${SUMS.setting}' || old.week_of, '${SUMS.setting}' || new.week_of,
        '${FACED_PLAYERS.setting}' || old.week_of, '${FACED_PLAYERS.setting}' || new.week_of
      );
    END;
    CREATE TEMP TRIGGER IF NOT EXISTS fight_changed AFTER INSERT ON match_fight_state
    BEGIN
      DELETE FROM settings
      WHERE key = (SELECT '${SUMS.setting}' || week_of FROM matches WHERE match_id = new.match_id);
    END;`);
}
