// What units do in the stored fights, and how the opening speed roll went.
import type { FightStats, OpeningStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { StoreError } from '../errors.ts';
import { fightRows } from './fight-tallies.ts';
import { statsPopulation, weekOfScope } from './population.ts';
import { sumsOf, sumsOfSide, unitNames } from './summed-weeks.ts';
import { addNumbers } from './tables.ts';
import { type FightCounts, noFights } from './week-sums.ts';

const SIDES: readonly SideFilter[] = ['self', 'opponent', 'both'];

export function fightStats(context: StoreContext, options: StatsScope & { side: SideFilter }): FightStats {
  const { side } = options;
  if (!SIDES.includes(side)) throw new StoreError(`unknown side ${side}`);
  const weekOf = weekOfScope(options);
  const { withFight, pending, noFight } = countFights(context, weekOf);
  return {
    rows: fightRows(
      sumsOfSide(context, { side, weekOf }).map(({ fights }) => fights),
      unitNames(context),
    ),
    denominators: { ...statsPopulation(context, { weekOf }), side, withFight, pending, noFight },
  };
}

export function fightStatsAll(context: StoreContext, scope: StatsScope = {}): Record<SideFilter, FightStats> {
  const { weekOf = null } = scope;
  const stats = (side: SideFilter) => fightStats(context, { side, weekOf });
  return { self: stats('self'), opponent: stats('opponent'), both: stats('both') };
}

export function openingStats(context: StoreContext, scope: StatsScope = {}): OpeningStats {
  const weekOf = weekOfScope(scope);
  const { withFight, pending, noFight, withOpening, ...opening } = countFights(context, weekOf);
  const withoutOpening = withFight - withOpening;
  return {
    ...opening,
    denominators: { ...statsPopulation(context, { weekOf }), withFight, withOpening, withoutOpening },
  };
}

function countFights(context: StoreContext, weekOf: string | null): FightCounts {
  const counts = noFights();
  for (const { fights } of sumsOf(context, weekOf)) addNumbers(counts, fights);
  return counts;
}
