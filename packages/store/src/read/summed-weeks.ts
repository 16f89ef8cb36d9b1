// Keeps the sums of past weeks, as their matches seldom change any more: a question then reads only the newest ones.
import type { SideFilter } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { getSetting, setSetting } from '../settings.ts';
import { ofSide } from './fight-tallies.ts';
import { type MatchWeek, matchWeek, matchWeeks } from './match-weeks.ts';
import { addedUp, type Named, writeTables } from './tables.ts';
import { untilChanged } from './unchanged.ts';
import { type SideSums, sumUpWeek, type WeekSums } from './week-sums.ts';

/** Raise it with every change to what is summed up: older sums are then worked out anew. */
const REVISION = 1;

/** Fewer matches are read as quickly as their sums. */
const WORTH_KEEPING = 100;

/** The sums of every week that has matches; null names the matches without a week. */
export function summedWeeks(context: StoreContext): ReadonlyMap<string | null, WeekSums> {
  const { driver } = context;
  return untilChanged(driver, 'sums', () => {
    const past = new Map<string | null, LargeWeek>(pastWeeks(driver).map((week) => [week.weekOf, week]));
    const fresh: KeptSums[] = [];
    const sums = Array.from(matchWeeks(driver).keys(), (weekOf): [string | null, WeekSums] => {
      const week = past.get(weekOf);
      const kept = week ? keptSums(context, week) : null;
      if (kept !== null) return [weekOf, JSON.parse(kept)];
      const summed = sumUpWeek(driver, weekOf);
      if (week) fresh.push(worded(week, summed));
      return [weekOf, summed];
    });
    try {
      if (fresh.length > 0) keepSums(context, fresh);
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

/** The sums of one side in each of these weeks, or of both. */
export function sumsOfSide(
  context: StoreContext,
  { side, weekOf }: { side: SideFilter; weekOf: string | null },
): SideSums[] {
  return sumsOf(context, weekOf).flatMap((week) => ofSide(side, week));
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
 * week has the last one's summed up, so that questions never find many large weeks to read.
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
      const week = last === null ? null : largeWeek(last, matchWeek(driver, last));
      if (week) sumUpAhead(context, week);
      setSetting(context, LAST_FIGHT_WEEK, weekOf);
    });
  } catch {
    // The fight is safe all the same. The next one tries again.
  }
}

/** Sums up, one at a time, the past weeks that changed since: by a repair, say. */
export function* sumUpPastWeeks(context: StoreContext): Generator<void, void> {
  for (const week of pastWeeks(context.driver)) if (sumUpAhead(context, week)) yield;
}

/** False when the week's sums still hold. */
function sumUpAhead(context: StoreContext, week: LargeWeek): boolean {
  if (keptSums(context, week) !== null) return false;
  keepSums(context, [worded(week, sumUpWeek(context.driver, week.weekOf))]);
  return true;
}

// ---- What is kept. ----

/** A week with so many matches that its sums are worth keeping. */
interface LargeWeek {
  weekOf: string;
  /** Begins the sums that still hold. */
  stamp: string;
}

function largeWeek(weekOf: string | null, { matches, stamp }: MatchWeek): LargeWeek | null {
  return weekOf === null || matches < WORTH_KEEPING ? null : { weekOf, stamp: `${REVISION} ${stamp} ` };
}

/** All but the newest week, which goes on changing. */
function pastWeeks(driver: SqliteDriver): LargeWeek[] {
  return [...matchWeeks(driver)]
    .slice(0, -1)
    .map(([weekOf, week]) => largeWeek(weekOf, week))
    .filter((week) => week !== null);
}

const settingOf = ({ weekOf }: LargeWeek) => `week_sums.${weekOf}`;

/** As they were written; null when there are none, or the week has changed since. */
function keptSums(context: StoreContext, week: LargeWeek): string | null {
  const kept = getSetting(context, settingOf(week));
  return kept?.startsWith(week.stamp) ? kept.slice(week.stamp.length) : null;
}

type KeptSums = [setting: string, text: string];

function worded(week: LargeWeek, sums: WeekSums): KeptSums {
  return [settingOf(week), week.stamp + writeTables(sums)];
}

function keepSums(context: StoreContext, weeks: readonly KeptSums[]): void {
  context.driver.transaction(() => {
    for (const [setting, text] of weeks) setSetting(context, setting, text);
  });
}
