// How each unit is used, and how it fares.
import type { SideFilter, StatsScope, UnitStats, UnitStatsRow } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { countedTeams, draftedTeams, hasWon, rosters, teamsAskedFor } from './counted-teams.ts';
import { addName, unitNames } from './known-names.ts';
import { checkSide, statsPopulation, weekOfScope } from './population.ts';
import { countResult, NO_RESULTS, withWinRates } from './win-records.ts';

export function unitStats(context: StoreContext, options: StatsScope & { side: SideFilter }): UnitStats {
  const side = checkSide(options.side);
  const weekOf = weekOfScope(options);
  const population = statsPopulation(context, { weekOf });
  const counted = countedTeams(context.driver);
  const asked = teamsAskedFor(counted, { side, weekOf });
  const drafted = draftedTeams(counted);
  const rows = new Map<number, UnitStatsRow>();
  const names = new Map<number, string>();
  const rowOf = (templateId: number) => rows.getOrInsertComputed(templateId, emptyRow);

  for (const units of counted.units) {
    units.team.forEach((team, unit) => {
      const templateId = units.templateId[unit]!;
      if (team === null || templateId === null || asked[team] !== 1) return;
      const row = rowOf(templateId);
      addName(names, templateId, units.name[unit]!);
      if (units.fielded[unit] === 1) {
        row.fielded++;
        countResult(row, hasWon(counted, team));
      }
      row.bannedInDraft += units.banned[unit]!;
      const place = units.rosterIndex[unit]!;
      if (place === null) return;
      row.drafted++;
      // A sum until all are counted.
      row.avgPick = (row.avgPick ?? 0) + place + 1;
      if (place === 0) row.openedWith++;
    });
  }

  let draftObserved = 0;
  let preBanObserved = 0;
  for (const players of counted.players) {
    players.team.forEach((team, player) => {
      if (asked[team] !== 1) return;
      draftObserved += drafted[team]!;
      const preBan = players.preBan[player]!;
      if (preBan === null) return;
      preBanObserved++;
      rowOf(preBan).preBanned++;
    });
  }

  const known = unitNames(context);
  for (const row of rows.values()) {
    row.name = names.get(row.templateId) ?? known(row.templateId);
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
