// Which four units are fielded together, and how they fare.
import type { CompositionRow, CompositionStats, SideFilter, StatsScope } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { countedTeams, hasWon, type Lineup, rosters, teamsAskedFor } from './counted-teams.ts';
import { checkSide, statsPopulation, weekOfScope } from './population.ts';
import { countResult, NO_RESULTS, withWinRates } from './win-records.ts';

const TEAM_SIZE = 4;

export function compositionStats(
  context: StoreContext,
  options: StatsScope & { side?: SideFilter } = {},
): CompositionStats {
  const side = checkSide(options.side ?? 'self');
  const weekOf = weekOfScope(options);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const asked = teamsAskedFor(counted, { side, weekOf });
  const rows = new Map<string, CompositionRow>();
  const rowsByLineup = new Map<Lineup, CompositionRow>();
  let complete = 0;
  counted.lineups.forEach((lineup, team) => {
    if (asked[team] !== 1 || lineup.templateIds.length !== TEAM_SIZE) return;
    complete++;
    const row = rowsByLineup.getOrInsertComputed(lineup, () => {
      const templateIds = lineup.templateIds.toSorted((a, b) => a - b);
      return rows.getOrInsertComputed(templateIds.join(), () => ({ templateIds, count: 0, ...NO_RESULTS }));
    });
    row.count++;
    countResult(row, hasWon(counted, team));
  });
  return {
    rows: withWinRates(rows.values()).sort(
      (a, b) => b.count - a.count || compareLists(a.templateIds, b.templateIds),
    ),
    denominators: { ...population, side, rosters: rosters(population.qualifying, side), complete },
  };
}

function compareLists(a: readonly number[], b: readonly number[]): number {
  const place = a.findIndex((value, index) => value !== b[index]);
  return place === -1 ? 0 : a[place]! - b[place]!;
}
