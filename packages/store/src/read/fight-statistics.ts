// What units do in the stored fights, and how the opening speed roll went.
import type { FightStats, OpeningStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { StoreError } from '../errors.ts';
import { fightRows, ofSide } from './fight-tallies.ts';
import { populationOf, weekOfScope } from './population.ts';
import { sumsOf, unitNames } from './summed-weeks.ts';
import { addNumbers } from './tables.ts';
import { type FightCounts, noFights, type WeekSums } from './week-sums.ts';

const SIDES: readonly SideFilter[] = ['self', 'opponent', 'both'];

export function fightStats(context: StoreContext, options: StatsScope & { side: SideFilter }): FightStats {
  const { side } = options;
  if (!SIDES.includes(side)) throw new StoreError(`unknown side ${side}`);
  return fightStatsOf(context, sumsOf(context, weekOfScope(options)), side);
}

export function fightStatsAll(context: StoreContext, scope: StatsScope = {}): Record<SideFilter, FightStats> {
  const weeks = sumsOf(context, weekOfScope(scope));
  const stats = (side: SideFilter) => fightStatsOf(context, weeks, side);
  return { self: stats('self'), opponent: stats('opponent'), both: stats('both') };
}

function fightStatsOf(context: StoreContext, weeks: readonly WeekSums[], side: SideFilter): FightStats {
  const { withFight, pending, noFight } = countFights(weeks);
  return {
    rows: fightRows(
      weeks.flatMap((week) => ofSide(side, week)).map(({ fights }) => fights),
      unitNames(context),
    ),
    denominators: { ...populationOf(weeks), side, withFight, pending, noFight },
  };
}

export function openingStats(context: StoreContext, scope: StatsScope = {}): OpeningStats {
  const weeks = sumsOf(context, weekOfScope(scope));
  const { withFight, pending, noFight, withOpening, ...opening } = countFights(weeks);
  const withoutOpening = withFight - withOpening;
  return { ...opening, denominators: { ...populationOf(weeks), withFight, withOpening, withoutOpening } };
}

function countFights(weeks: readonly WeekSums[]): FightCounts {
  const counts = noFights();
  for (const { fights } of weeks) addNumbers(counts, fights);
  return counts;
}
