// The sums behind all statistics, week by week.
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { getSetting, setSetting } from '../settings.ts';
import { wholeText, withChecksum } from './checksums.ts';
import { FACED_PLAYERS, PAST_FACED } from './faced-players.ts';
import {
  forgetPastSql,
  keepPast,
  keptPast,
  newestWeek,
  PAST_RATINGS,
  type PastReading,
} from './kept-past.ts';
import {
  keepFacts,
  keptText,
  type MatchWeek,
  matchWeeks,
  readAhead,
  type WeekReading,
} from './kept-weeks.ts';
import { addedUp, type Named, type Table, writeTables } from './tables.ts';
import { othersVersion, storeVersion, untilChanged } from './unchanged.ts';
import { joinSums, type SideSums, sumUpWeek, type WeekSums } from './week-sums.ts';

const SUMS: WeekReading<WeekSums> = {
  setting: 'week_sums.',
  revision: 3,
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
  const sums: WeekSums = JSON.parse(text);
  weeks.set(week.weekOf, { text, sums });
  return sums;
}

/**
 * Makes the next questions quick: each step reads the kept sums of a week, or works them out, unless those of all past
 * weeks are kept together.
 */
export function* readKeptSums(context: StoreContext): Generator<void, void> {
  const { driver } = context;
  if (keptJoined(context)?.until === newestWeek(driver)) {
    yield;
    return;
  }
  let mayKeep = true;
  for (const week of matchWeeks(driver).slice(0, -1)) {
    if (keptSums(context, week) === null && mayKeep) {
      try {
        readAhead(context, SUMS, week);
      } catch {
        // A locked database or a full disk takes nothing from the answers.
        mayKeep = false;
      }
    }
    yield;
  }
  yield* joinAhead(context);
}

// ---- All weeks together. ----

/** What is asked of each week by itself also when the question is about all. */
interface WeekUse {
  weekOf: string | null;
  fates: WeekSums['fates'];
  /** How many teams fielded each unit. */
  self: Table<number, number>;
  opponent: Table<number, number>;
  /** The units that were fielded in matches that do not count. */
  others: number[];
}

/** The sums of one or more weeks. */
interface JoinedSums {
  sums: WeekSums;
  /** The oldest first. */
  weeks: WeekUse[];
}

const PAST_SUMS: PastReading = { setting: 'past_sums.', revision: SUMS.revision };

function joinable(weekOf: string | null, sums: WeekSums): JoinedSums {
  const teams = ({ units }: SideSums) =>
    Array.from(units, ([id, use]) => [id, use.teams] as const).filter(([, teams]) => teams > 0);
  const { fates, self, opponent, otherUnits } = sums;
  const others = Array.from(otherUnits, ([id, { fielded }]) => (fielded > 0 ? [id] : [])).flat();
  return { sums, weeks: [{ weekOf, fates, self: teams(self), opponent: teams(opponent), others }] };
}

/** The parts follow each other in time. */
function joined(parts: readonly JoinedSums[]): JoinedSums {
  return { sums: joinSums(parts.map(({ sums }) => sums)), weeks: parts.flatMap(({ weeks }) => weeks) };
}

/** What is kept of all past weeks, as it was read last. */
const knownPast = new WeakMap<SqliteDriver, { text: string; past: JoinedSums }>();

function keptJoined(context: StoreContext): { until: string; past: JoinedSums } | null {
  const kept = keptPast(context, PAST_SUMS);
  if (kept === null) return null;
  const { until, text } = kept;
  const last = knownPast.get(context.driver);
  if (last?.text === text) return { until, past: last.past };
  const whole = wholeText(text);
  if (whole === null) return null;
  const past: JoinedSums = JSON.parse(whole);
  knownPast.set(context.driver, { text, past });
  return { until, past };
}

const WEEKS_AT_ONCE = 8;

/** Joins what is kept of the past weeks, some of them in each step, unless something is stored meanwhile. */
function* joinAhead(context: StoreContext): Generator<void, void> {
  const { driver } = context;
  const version = storeVersion(driver);
  const newest = newestWeek(driver);
  const kept = keptJoined(context);
  if (newest === null) return;
  const weeks = weeksBetween(context, kept?.until ?? null, newest);
  let parts = kept === null ? [] : [kept.past];
  for (let from = 0; from < weeks.length; from += WEEKS_AT_ONCE) {
    for (const week of weeks.slice(from, from + WEEKS_AT_ONCE)) {
      // The few matches without a week have no sums of their own that are kept.
      const sums = week.weekOf === null ? sumUpWeek(driver, null) : keptSums(context, week);
      if (sums === null) return;
      parts.push(joinable(week.weekOf, sums));
    }
    parts = [joined(parts)];
    yield;
  }
  const [past] = parts;
  if (past === undefined) return;
  const text = withChecksum(writeTables(past));
  yield;
  try {
    driver.transaction(() => {
      if (storeVersion(driver) === version) keepPast(context, PAST_SUMS, { until: newest, text });
    });
  } catch {
    // A locked database or a full disk takes nothing from the answers.
  }
}

/** The weeks before the newest that are not in what is kept until the given one. */
function weeksBetween({ driver }: StoreContext, until: string | null, newest: string): MatchWeek[] {
  return matchWeeks(driver).filter(
    ({ weekOf }) => weekOf !== newest && (until === null || (weekOf ?? '') >= until),
  );
}

/** The sums of all past weeks, and those of the newest. They show one state of the store. */
function allSums(context: StoreContext): readonly JoinedSums[] {
  const { driver } = context;
  return untilChanged(driver, 'sums', () => {
    const version = othersVersion(driver);
    const fresh: [MatchWeek, WeekSums][] = [];
    const sumsOfWeek = (week: MatchWeek) => {
      const kept = keptSums(context, week);
      if (kept !== null) return kept;
      const sums = sumUpWeek(driver, week.weekOf);
      if (week.weekOf !== null) fresh.push([week, sums]);
      return sums;
    };
    const { newest, last, past, isKept } = driver.snapshot(() => {
      const newest = newestWeek(driver);
      const last = joinable(newest, sumUpWeek(driver, newest));
      const kept = keptJoined(context);
      if (newest === null || kept?.until === newest) return { newest, last, past: kept?.past, isKept: true };
      const since = weeksBetween(context, kept?.until ?? null, newest);
      const parts = since.map((week) => joinable(week.weekOf, sumsOfWeek(week)));
      return { newest, last, past: joined(kept === null ? parts : [kept.past, ...parts]), isKept: false };
    });
    if (newest === null || past === undefined) return matchesOf(last.weeks[0]!) === 0 ? [] : [last];
    try {
      if (!isKept) {
        driver.transaction(() => {
          // What another program stored in the meantime may be missing in them.
          if (othersVersion(driver) !== version) return;
          for (const [week, summed] of fresh) keepFacts(context, SUMS, week, summed);
          keepPast(context, PAST_SUMS, { until: newest, text: withChecksum(writeTables(past)) });
        });
      }
    } catch {
      // A locked database or a full disk takes nothing from the answer. The sums are written with the next one.
    }
    return [past, last];
  });
}

/** Every week that has matches, the oldest first; null names the matches without a week. */
export function weeksInUse(context: StoreContext): WeekUse[] {
  return allSums(context).flatMap(({ weeks }) => weeks);
}

export function matchesOf({ fates }: Pick<WeekUse, 'fates'>): number {
  return Object.values(fates).reduce((sum, matches) => sum + matches, 0);
}

/** The sums of the week asked for; of all with null. An answer is made from what one call gives. */
export function sumsOf(context: StoreContext, weekOf: string | null): WeekSums[] {
  if (weekOf === null) return allSums(context).map(({ sums }) => sums);
  const { driver } = context;
  return untilChanged(driver, `sums ${weekOf}`, () =>
    driver.snapshot(() => {
      const week = matchWeeks(driver).find((week) => week.weekOf === weekOf);
      return week ? [keptSums(context, week) ?? sumUpWeek(driver, weekOf)] : [];
    }),
  );
}

/** A unit's name by the stored matches, else by the catalog. */
export function unitNames(context: StoreContext): (templateId: number) => string | null {
  const names = untilChanged(context.driver, 'names', () =>
    addedUp<number, Named>(
      sumsOf(context, null).flatMap(({ self, opponent, otherUnits }) => [
        self.units,
        opponent.units,
        otherUnits,
      ]),
    ),
  );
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
      ${forgetPast([PAST_SUMS.setting, PAST_FACED.setting, PAST_RATINGS], ['old.week_of', 'new.week_of'])}
    END;
    CREATE TEMP TRIGGER IF NOT EXISTS fight_changed AFTER INSERT ON match_fight_state
    BEGIN
      DELETE FROM settings
      WHERE key = (SELECT '${SUMS.setting}' || week_of FROM matches WHERE match_id = new.match_id);
      ${forgetPast([PAST_SUMS.setting], ['(SELECT week_of FROM matches WHERE match_id = new.match_id)'])}
    END;
    CREATE TEMP TRIGGER IF NOT EXISTS rating_inserted AFTER INSERT ON rating_observations
    BEGIN
      ${forgetPast([PAST_RATINGS], ['new.observed_at'])}
    END;
    CREATE TEMP TRIGGER IF NOT EXISTS rating_changed AFTER UPDATE ON rating_observations
    BEGIN
      ${forgetPast([PAST_RATINGS], ['old.observed_at', 'new.observed_at'])}
    END;
    CREATE TEMP TRIGGER IF NOT EXISTS rating_deleted AFTER DELETE ON rating_observations
    BEGIN
      ${forgetPast([PAST_RATINGS], ['old.observed_at'])}
    END;`);
}

function forgetPast(settings: readonly string[], times: readonly string[]): string {
  return settings.flatMap((setting) => times.map((time) => forgetPastSql(setting, time))).join(' ');
}
