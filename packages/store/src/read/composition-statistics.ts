// Which four units are fielded together, and how they fare.
import type { CompositionRow, CompositionStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { checkSide, rosters, statsPopulation, weekOfScope } from './population.ts';
import { sumsOfSide } from './summed-weeks.ts';
import { addedUp } from './tables.ts';
import { winRecord } from './win-records.ts';

export function compositionStats(
  context: StoreContext,
  options: StatsScope & { side?: SideFilter } = {},
): CompositionStats {
  const side = checkSide(options.side ?? 'self');
  const weekOf = weekOfScope(options);
  const population = statsPopulation(context, { weekOf });
  const sums = sumsOfSide(context, { side, weekOf }).map(({ compositions }) => compositions);
  const rows = Array.from(
    addedUp(sums),
    ([composition, results]): CompositionRow => ({
      templateIds: composition.split(',').map(Number),
      count: results.matches,
      ...winRecord(results),
    }),
  );
  return {
    rows: rows.sort((a, b) => b.count - a.count || compareLists(a.templateIds, b.templateIds)),
    denominators: {
      ...population,
      side,
      rosters: rosters(population, side),
      complete: rows.reduce((sum, { count }) => sum + count, 0),
    },
  };
}

function compareLists(a: readonly number[], b: readonly number[]): number {
  const place = a.findIndex((value, index) => value !== b[index]);
  return place === -1 ? 0 : a[place]! - b[place]!;
}
