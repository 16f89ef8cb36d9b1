// How often each unit is drafted, banned and fielded, and how often it wins.
import type { SideFilter, StatsScope, UnitStats, UnitStatsRow } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { addedUp } from './add-up.ts';
import { ofSide } from './fight-tallies.ts';
import { checkSide, populationOf, rosters, weekOfScope } from './population.ts';
import { sumsOf, unitNames } from './statistics.ts';
import { winRecord } from './win-rate.ts';

export function unitStats(context: StoreContext, options: StatsScope & { side: SideFilter }): UnitStats {
  const side = checkSide(options.side);
  const sums = sumsOf(context, weekOfScope(options));
  const population = populationOf(sums);
  const sides = ofSide(side, sums);
  const uses = addedUp(sides.map(({ units }) => units));
  const unitName = unitNames(context);
  const rows = Array.from(
    uses,
    ([templateId, use]): UnitStatsRow => ({
      templateId,
      name: use.name ?? unitName(templateId),
      fielded: use.fielded,
      drafted: use.drafted,
      openedWith: use.openedWith,
      avgPick: use.drafted === 0 ? null : use.picks / use.drafted,
      bannedInDraft: use.bannedInDraft,
      preBanned: use.preBanned,
      ...winRecord(use),
    }),
  );
  const total = (count: 'draftObserved' | 'preBanObserved') =>
    sides.reduce((sum, side) => sum + side[count], 0);
  return {
    rows: rows.sort((a, b) => b.fielded - a.fielded || a.templateId - b.templateId),
    denominators: {
      ...population,
      side,
      rosters: rosters(population, side),
      draftObserved: total('draftObserved'),
      preBanObserved: total('preBanObserved'),
    },
  };
}
