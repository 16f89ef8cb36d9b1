// How many matches the statistics are made from, and how many are left out of them.
import type { SideFilter, StatsPopulation, StatsScope, StatsWeeks } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { StoreError } from '../errors.ts';
import { isWeekStart } from '../weeks.ts';
import { sumsByWeek, sumsOf } from './statistics.ts';
import type { WeekSums } from './week-statistics.ts';

// ---- What a caller may ask for. ----

export function checkSide(side: SideFilter): SideFilter {
  if (side === 'self' || side === 'opponent' || side === 'both') return side;
  throw new StoreError(`side must be one of self, opponent, both; got ${JSON.stringify(side)}`);
}

/** The start of the week that is asked for; null for all weeks. Fails for any text that is no week start. */
export function weekOfScope({ weekOf = null }: StatsScope): string | null {
  if (weekOf === null) return null;
  if (isWeekStart(weekOf) && new Date(weekOf).toISOString() === weekOf) return weekOf;
  throw new StoreError(
    'weekOf must be a week start as the store writes it (a Sunday 19:00 UTC instant, ' +
      `"2026-09-27T19:00:00.000Z"); got ${JSON.stringify(weekOf)}`,
  );
}

// ---- How many matches count, and how many do not. ----

export function statsPopulation(context: StoreContext, scope: StatsScope = {}): StatsPopulation {
  return populationOf(sumsOf(context, weekOfScope(scope)));
}

export function populationOf({ standings }: Pick<WeekSums, 'standings'>): StatsPopulation {
  const { qualifying, ...excluded } = standings;
  const matches = Object.values(standings).reduce((sum, count) => sum + count, 0);
  return { matches, qualifying, excluded };
}

export function statsWeeks(context: StoreContext): StatsWeeks {
  const weeks: StatsWeeks = { weeks: [], withoutWeek: { matches: 0, qualifying: 0 } };
  for (const { weekOf, facts } of sumsByWeek(context)) {
    const { matches, qualifying } = populationOf(facts);
    if (weekOf === null) weeks.withoutWeek = { matches, qualifying };
    else weeks.weeks.push({ weekOf, matches, qualifying });
  }
  weeks.weeks.reverse();
  return weeks;
}

/** How many rosters the counted matches have on one side, or on both. */
export function rosters({ qualifying }: StatsPopulation, side: SideFilter): number {
  return side === 'both' ? 2 * qualifying : qualifying;
}
