// How each unit is used, and how it fares.
import type { SideFilter, StatsScope, UnitStats, UnitStatsRow } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { countedTeams, rosters, teamsAskedFor } from './counted-teams.ts';
import { unitNames } from './known-names.ts';
import { checkSide, statsPopulation, weekOfScope } from './population.ts';
import { NO_RESULTS, withWinRates } from './win-records.ts';

export function unitStats(context: StoreContext, options: StatsScope & { side: SideFilter }): UnitStats {
  const side = checkSide(options.side);
  const weekOf = weekOfScope(options);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const rows = new Map<number, UnitStatsRow>();
  const rowOf = (templateId: number) => rows.getOrInsertComputed(templateId, emptyRow);

  for (const [week, [self, opponent]] of counted.uses) {
    if (weekOf !== null && week !== weekOf) continue;
    for (const uses of { self: [self], opponent: [opponent], both: [self, opponent] }[side]) {
      for (const [templateId, use] of uses) {
        const row = rowOf(templateId);
        if (use.name !== null && (row.name === null || use.name > row.name)) row.name = use.name;
        row.fielded += use.fielded;
        row.wins += use.wins;
        row.losses += use.losses;
        row.drafted += use.drafted;
        row.openedWith += use.openedWith;
        row.bannedInDraft += use.bannedInDraft;
        // A sum until all are counted.
        if (use.drafted > 0) row.avgPick = (row.avgPick ?? 0) + use.picks;
      }
    }
  }

  let draftObserved = 0;
  let preBanObserved = 0;
  teamsAskedFor(counted, { side, weekOf }).forEach((isAsked, team) => {
    const preBan = counted.preBans[team];
    if (isAsked === 0 || preBan === undefined) return;
    draftObserved += counted.drafted[team]!;
    if (preBan === null) return;
    preBanObserved++;
    rowOf(preBan).preBanned++;
  });

  const unitName = unitNames(context);
  for (const row of rows.values()) {
    row.name ??= unitName(row.templateId);
    if (row.avgPick !== null) row.avgPick /= row.drafted;
  }
  return {
    rows: withWinRates(rows.values()).sort((a, b) => b.fielded - a.fielded || a.templateId - b.templateId),
    denominators: {
      ...population,
      side,
      rosters: rosters(population.qualifying, side),
      draftObserved,
      preBanObserved,
    },
  };
}

function emptyRow(templateId: number): UnitStatsRow {
  return {
    templateId,
    name: null,
    fielded: 0,
    drafted: 0,
    openedWith: 0,
    avgPick: null,
    bannedInDraft: 0,
    preBanned: 0,
    ...NO_RESULTS,
  };
}
