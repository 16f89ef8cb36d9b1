// What units do in the stored fights, and how the opening speed roll went.
import type { FightStats, OpeningStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { StoreError } from '../errors.ts';
import { fightRows, ofSide } from './fight-tallies.ts';
import { populationOf, weekOfScope } from './population.ts';
import { sumsOf, unitNames } from './statistics.ts';
import type { WeekSums } from './week-statistics.ts';

const SIDES: readonly SideFilter[] = ['self', 'opponent', 'both'];

export function fightStats(context: StoreContext, options: StatsScope & { side: SideFilter }): FightStats {
  const { side } = options;
  // Not `checkSide`: functions about fights have their own message for an unknown side.
  if (!SIDES.includes(side)) throw new StoreError(`unknown side ${side}`);
  return fightStatsOf(context, sumsOf(context, weekOfScope(options)), side);
}

export function fightStatsAll(context: StoreContext, scope: StatsScope = {}): Record<SideFilter, FightStats> {
  const sums = sumsOf(context, weekOfScope(scope));
  const stats = (side: SideFilter) => fightStatsOf(context, sums, side);
  return { self: stats('self'), opponent: stats('opponent'), both: stats('both') };
}

function fightStatsOf(context: StoreContext, sums: WeekSums, side: SideFilter): FightStats {
  const { withFight, pending, noFight } = sums.fights;
  return {
    rows: fightRows(
      ofSide(side, sums).map(({ fights }) => fights),
      unitNames(context),
    ),
    denominators: { ...populationOf(sums), side, withFight, pending, noFight },
  };
}

export function openingStats(context: StoreContext, scope: StatsScope = {}): OpeningStats {
  const sums = sumsOf(context, weekOfScope(scope));
  const { turnOneSelf, expectedTurnOneSelf, flippedFor, flippedAgainst, withFight, withOpening } =
    sums.fights;
  const withoutOpening = withFight - withOpening;
  return {
    turnOneSelf,
    expectedTurnOneSelf,
    flippedFor,
    flippedAgainst,
    denominators: { ...populationOf(sums), withFight, withOpening, withoutOpening },
  };
}
