// Statistics of bans, before and in the draft, and of the first pick.
import type {
  BanStats,
  BanStatsRow,
  FirstPickRow,
  FirstPickStats,
  OpenerRow,
  StatsScope,
} from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { populationOf, weekOfScope } from './population.ts';
import { sumsOf, unitNames } from './statistics.ts';
import type { BanSums } from './week-statistics.ts';
import { winRecord } from './win-rate.ts';

// ---- Bans. ----

export function banStats(context: StoreContext, scope: StatsScope = {}): BanStats {
  const { preBans, draftBans, ...sums } = sumsOf(context, weekOfScope(scope));
  const population = populationOf(sums);
  const unitName = unitNames(context);
  const rows = (phase: BanStatsRow['phase'], { units }: BanSums) =>
    Array.from(
      units,
      ([templateId, { self, opponent }]): BanStatsRow => ({
        phase,
        templateId,
        name: unitName(templateId),
        self,
        opponent,
        total: self + opponent,
      }),
    ).sort((a, b) => b.total - a.total || a.templateId - b.templateId);
  const coverage = ({ complete }: BanSums) => ({
    complete,
    unknownOrPartial: population.qualifying - complete,
  });
  return {
    rows: [...rows('preBan', preBans), ...rows('draftBan', draftBans)],
    denominators: { ...population, preBan: coverage(preBans), draftBan: coverage(draftBans) },
  };
}

// ---- The first pick. ----

export function firstPickStats(context: StoreContext, scope: StatsScope = {}): FirstPickStats {
  const { firstPicks, openers, ...sums } = sumsOf(context, weekOfScope(scope));
  const population = populationOf(sums);
  const row = (firstPick: FirstPickRow['firstPick']): FirstPickRow => {
    const results = firstPicks.get(firstPick) ?? { matches: 0, wins: 0, losses: 0 };
    return { firstPick, matches: results.matches, ...winRecord(results) };
  };
  const self = row('self');
  const opponent = row('opponent');
  const unknown = row('unknown');
  const unitName = unitNames(context);
  const opponentOpeners = Array.from(
    openers,
    ([templateId, opener]): OpenerRow => ({
      templateId,
      name: opener.name ?? unitName(templateId),
      matches: opener.matches,
      ...winRecord(opener),
    }),
  );
  return {
    rows: [self, opponent, unknown],
    opponentOpeners: opponentOpeners.sort((a, b) => b.matches - a.matches || a.templateId - b.templateId),
    denominators: {
      ...population,
      observed: self.matches + opponent.matches,
      unknown: unknown.matches,
      openersObserved: opponentOpeners.reduce((sum, { matches }) => sum + matches, 0),
    },
  };
}
