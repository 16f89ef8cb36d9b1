// What units do in the stored fights, and how the opening speed roll went.
import type { FightStats, OpeningStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver } from '../driver.ts';
import { StoreError } from '../errors.ts';
import { countedMatches } from './counted-matches.ts';
import { fightRows, mergedTallies, ofSide } from './fight-tallies.ts';
import { unitNames } from './known-names.ts';
import { statsPopulation, weekOfScope } from './population.ts';
import { untilChanged } from './unchanged.ts';
import { tallyWeeks } from './weekly-fights.ts';

const SIDES: readonly SideFilter[] = ['self', 'opponent', 'both'];

// ---- The units. ----

export function fightStats(context: StoreContext, options: StatsScope & { side: SideFilter }): FightStats {
  const { side } = options;
  if (!SIDES.includes(side)) throw new StoreError(`unknown side ${side}`);
  return fightStatsAll(context, options)[side];
}

export function fightStatsAll(context: StoreContext, scope: StatsScope = {}): Record<SideFilter, FightStats> {
  const { driver } = context;
  const weekOf = weekOfScope(scope);
  const population = statsPopulation(context, { weekOf });
  const { withFight, pending, noFight } = fightCounts(driver, weekOf);
  const teams = untilChanged(driver, `fights ${weekOf}`, () => tallyWeeks(context, weekOf));
  const unitName = unitNames(context);
  const stats = (side: SideFilter): FightStats => ({
    rows: fightRows(mergedTallies(ofSide(side, teams)), unitName),
    denominators: { ...population, side, withFight, pending, noFight },
  });
  return { self: stats('self'), opponent: stats('opponent'), both: stats('both') };
}

// ---- The opening. ----

export function openingStats(context: StoreContext, scope: StatsScope = {}): OpeningStats {
  const weekOf = weekOfScope(scope);
  const { withFight, pending, noFight, withOpening, ...opening } = fightCounts(context.driver, weekOf);
  const population = statsPopulation(context, { weekOf });
  return {
    ...opening,
    denominators: { ...population, withFight, withOpening, withoutOpening: withFight - withOpening },
  };
}

interface FightCounts {
  withFight: number;
  pending: number;
  noFight: number;
  withOpening: number;
  turnOneSelf: number;
  expectedTurnOneSelf: number;
  flippedFor: number;
  flippedAgainst: number;
}

/** Only summarised fights have an opening, as only they have units. */
function fightCounts(driver: SqliteDriver, weekOf: string | null): FightCounts {
  return untilChanged(driver, `fight counts ${weekOf}`, () => {
    countedMatches(driver);
    return driver
      .prepare<FightCounts>(
        `SELECT
           count(*) FILTER (WHERE state = 'summarised') AS withFight,
           count(*) FILTER (WHERE state IS NULL) AS pending,
           count(*) FILTER (WHERE state <> 'summarised') AS noFight,
           count(opening_turn_one_team) AS withOpening,
           count(*) FILTER (WHERE opening_turn_one_team = self_team) AS turnOneSelf,
           total(iif(self_team = 'Ateam', opening_ateam_chance, 1 - opening_ateam_chance)) AS expectedTurnOneSelf,
           count(*) FILTER (WHERE opening_flipped = 1 AND opening_turn_one_team = self_team) AS flippedFor,
           count(*) FILTER (WHERE opening_flipped = 1 AND opening_turn_one_team <> self_team) AS flippedAgainst
         FROM counted LEFT JOIN match_fight_state USING (match_id)
         WHERE self IS NOT NULL
           AND (?1 IS NULL OR match_id IN (SELECT match_id FROM matches WHERE week_of = ?1))`,
      )
      .get(weekOf)!;
  });
}
