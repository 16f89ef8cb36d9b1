// Sums up the builds of one Champion: its card, and the ranked stat sheets behind it.
import type { BuildCard, SheetStat } from '@orvane/shared';
import {
  type ChampionFold,
  foldChampion,
  type KeptUnit,
  keptBuilds,
  PERCENTILE_MIN_N,
  percentile,
  type SetContext,
} from '@orvane/stats';
import type { LinedUpBuild } from '@orvane/store/types';
import type { RankedFigure } from '../catalog/unit-sheet.ts';

/** Plain data, so that it can come from another thread. */
export interface ChampionBuilds extends ChampionFold {
  templateId: number;
  /** As recorded with its newest build. */
  name: string | null;
  /** Kept builds of players who are not known: each counts as one more player. */
  unknownPlayers: number;
  stats: BuildCard['stats'];
}

export type FiguresOf<Build> = (build: Build) => RankedFigure[] | null;

/** All builds are of one Champion. Each player counts with the newest one. */
export function championBuilds<Build extends LinedUpBuild>(
  builds: readonly Build[],
  catalog: SetContext,
  figuresOf: FiguresOf<Build>,
): ChampionBuilds {
  const kept = keptBuilds(builds);
  const fold = foldChampion(kept, catalog);
  const { templateId, name } = kept[0]!.unit;
  return {
    ...fold,
    templateId,
    name,
    unknownPlayers: kept.filter(({ unit }) => unit.player === null).length,
    stats: fold.card && sheetsOf(kept, figuresOf),
  };
}

/** The sheets of the top band when it has enough of them, else those of all builds. */
function sheetsOf<Build extends LinedUpBuild>(
  kept: readonly KeptUnit<Build>[],
  figuresOf: FiguresOf<Build>,
): BuildCard['stats'] {
  const inBand = (top: boolean) =>
    kept.filter(({ band }) => (band === 'top') === top).map(({ unit }) => figuresOf(unit));
  const topSheets = inBand(true);
  const top = summary('top', topSheets);
  if (top && top.n >= PERCENTILE_MIN_N) return top;
  return summary('all', [...topSheets, ...inBand(false)]);
}

function summary(band: 'top' | 'all', sheets: readonly (RankedFigure[] | null)[]): BuildCard['stats'] {
  const values = new Map<SheetStat, { percent: boolean; ranked: number[] }>();
  for (const { stat, ranked, percent } of sheets.flatMap((figures) => figures ?? [])) {
    values.getOrInsertComputed(stat, () => ({ percent, ranked: [] })).ranked.push(ranked);
  }
  const held = sheets.filter((figures) => figures === null).length;
  if (values.size === 0) return null;
  const rows = Array.from(values, ([stat, { percent, ranked }]) => {
    ranked.sort((a, b) => a - b);
    const at = (q: number) => (ranked.length < PERCENTILE_MIN_N ? null : percentile(ranked, q));
    const avg = ranked.reduce((sum, value) => sum + value, 0) / ranked.length;
    return { stat, percent, avg, p25: at(0.25), p75: at(0.75) };
  });
  return { band, n: sheets.length - held, held, rows };
}
