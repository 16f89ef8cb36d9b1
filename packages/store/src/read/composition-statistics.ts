// Which four units are fielded together, and how often they win.
import type { CompositionRow, CompositionStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { addedUp } from './add-up.ts';
import { ofSide } from './fight-tallies.ts';
import { checkSide, populationOf, rosters, weekOfScope } from './population.ts';
import { sumsOf } from './statistics.ts';
import { winRecord } from './win-rate.ts';

export function compositionStats(
  context: StoreContext,
  options: StatsScope & { side?: SideFilter } = {},
): CompositionStats {
  const side = checkSide(options.side ?? 'self');
  const sums = sumsOf(context, weekOfScope(options));
  const population = populationOf(sums);
  // A composition that occurs in several tables becomes one row here. The sums are made in copies,
  // so the tables from `sumsOf` stay unchanged.
  const teams = addedUp(ofSide(side, sums).map(({ compositions }) => compositions));
  // Each key is a comma-separated list of template ids: "11,12,13,14" becomes [11, 12, 13, 14].
  const rows = Array.from(
    teams,
    ([composition, results]): CompositionRow => ({
      templateIds: JSON.parse(`[${composition}]`),
      count: results.matches,
      ...winRecord(results),
    }),
  );
  // The most frequent come first, and ties go by template ids, which keeps their order stable.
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

/**
 * Compares by number at the first difference, so 9 comes before 10. Both lists must be equally
 * long, as only the length of `a` is checked.
 */
function compareLists(a: readonly number[], b: readonly number[]): number {
  for (let place = 0; place < a.length; place++) {
    if (a[place] !== b[place]) return a[place]! - b[place]!;
  }
  return 0;
}
