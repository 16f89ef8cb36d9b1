// Which matches the statistics count, and why the others are left out.
import type { SideFilter, StatsPopulation, StatsScope, StatsWeeks } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { StoreError } from '../errors.ts';
import { isWeekStart } from '../weeks.ts';
import type { Fate } from './fates.ts';
import { matchesOf, sumsOf, weeksInUse } from './summed-weeks.ts';
import type { WeekSums } from './week-sums.ts';

// ---- What a caller may ask for. ----

export function checkSide(side: SideFilter | undefined): SideFilter {
  if (side === 'self' || side === 'opponent' || side === 'both') return side;
  throw new StoreError(`side must be one of self, opponent, both; got ${JSON.stringify(side)}`);
}

/** The week asked for; null for all. */
export function weekOfScope({ weekOf = null }: StatsScope): string | null {
  if (weekOf === null) return null;
  const isStart =
    typeof weekOf === 'string' && isWeekStart(weekOf) && new Date(weekOf).toISOString() === weekOf;
  if (isStart) return weekOf;
  throw new StoreError(
    'weekOf must be a week start as the store writes it (a Sunday 19:00 UTC instant, ' +
      `"2026-09-27T19:00:00.000Z"); got ${JSON.stringify(weekOf)}`,
  );
}

// ---- The matches of each week, by what becomes of them. ----

export function statsPopulation(context: StoreContext, scope: StatsScope = {}): StatsPopulation {
  return populationOf(sumsOf(context, weekOfScope(scope)));
}

export function populationOf(weeks: readonly Pick<WeekSums, 'fates'>[]): StatsPopulation {
  const total = (fate: Fate) => weeks.reduce((sum, { fates }) => sum + fates[fate], 0);
  return {
    matches: weeks.reduce((sum, week) => sum + matchesOf(week), 0),
    qualifying: total('qualifying'),
    excluded: {
      unfinished: total('unfinished'),
      held: total('held'),
      conflicting: total('conflicting'),
      notRanked: total('notRanked'),
      qualityIssues: total('qualityIssues'),
    },
  };
}

export function statsWeeks(context: StoreContext): StatsWeeks {
  const weeks: StatsWeeks = { weeks: [], withoutWeek: { matches: 0, qualifying: 0 } };
  for (const week of weeksInUse(context)) {
    const { weekOf } = week;
    const { qualifying } = week.fates;
    const matches = matchesOf(week);
    if (weekOf === null) weeks.withoutWeek = { matches, qualifying };
    else weeks.weeks.push({ weekOf, matches, qualifying });
  }
  weeks.weeks.reverse();
  return weeks;
}

/** How many rosters of the sides asked for the counted matches have. */
export function rosters({ qualifying }: StatsPopulation, side: SideFilter): number {
  return side === 'both' ? 2 * qualifying : qualifying;
}
