// How each unit is used, and how it fares.
import type { SideFilter, StatsScope, UnitStats, UnitStatsRow } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { countedTeams, rosters, teamsAskedFor, unusedUnit } from './counted-teams.ts';
import { unitNames } from './known-names.ts';
import { checkSide, statsPopulation, weekOfScope } from './population.ts';
import { withWinRates } from './win-records.ts';

export function unitStats(context: StoreContext, options: StatsScope & { side: SideFilter }): UnitStats {
  const side = checkSide(options.side);
  const weekOf = weekOfScope(options);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const rows = new Map<number, UnitStatsRow>();
  const rowOf = (templateId: number) => rows.getOrInsertComputed(templateId, unusedUnit);

  for (const [week, [self, opponent]] of counted.usage) {
    if (weekOf !== null && week !== weekOf) continue;
    for (const usage of { self: [self], opponent: [opponent], both: [self, opponent] }[side]) {
      for (const used of usage.values()) {
        const row = rowOf(used.templateId);
        if (used.name !== null && (row.name === null || used.name > row.name)) row.name = used.name;
        row.fielded += used.fielded;
        row.wins += used.wins;
        row.losses += used.losses;
        row.drafted += used.drafted;
        row.openedWith += used.openedWith;
        row.avgPick! += used.avgPick!;
        row.bannedInDraft += used.bannedInDraft;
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
    row.avgPick = row.drafted === 0 ? null : row.avgPick! / row.drafted;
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
