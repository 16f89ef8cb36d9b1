// Folds the kept builds of one Champion by themselves: those of all Champions at once can be more than memory holds.
import type { LinedUpBuild } from '@orvane/store/types';
import { itemToSetWithRows, type KeptUnit, LOCAL_SEASON_KEY, wireUnitOf } from './local.ts';
import { emptyReport, foldSeasons, type RankedFoldReport, toBuildUnit } from './ranked.ts';
import type { ChampionBuildCard, SetContext, SkipRecord } from './types.ts';

export interface ChampionFold {
  /** Null when there are too few builds for one. */
  card: ChampionBuildCard | null;
  /** Null with a card, and when no build can be used. */
  skipped: SkipRecord | null;
  report: Pick<RankedFoldReport, 'rows' | 'dropped' | 'invariants'>;
}

export function foldChampion(builds: readonly KeptUnit<LinedUpBuild>[], catalog: SetContext): ChampionFold {
  const rows = builds.map(({ unit, band }) => ({
    band,
    unit: toBuildUnit(wireUnitOf(unit, { potentials: 0 })),
    mates: unit.lineup.map((gameId) => ({ gameId })),
  }));
  const report = emptyReport();
  const { docs, skipped } = foldSeasons(
    new Map([[LOCAL_SEASON_KEY, { rows, newestPlayedAt: null }]]),
    {
      seasonOrder: [LOCAL_SEASON_KEY],
      itemToSet: itemToSetWithRows(
        catalog,
        builds.map(({ unit }) => unit),
      ),
      sets: catalog.sets,
      itemInfo: catalog.itemInfo,
      liveSeasonKey: LOCAL_SEASON_KEY,
    },
    report,
  );
  const { dropped, invariants } = report;
  return {
    card: docs[0] ?? null,
    skipped: skipped[0] ?? null,
    report: { rows: rows.length, dropped, invariants },
  };
}
