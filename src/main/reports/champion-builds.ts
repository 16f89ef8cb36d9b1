// Sums up the builds of one Champion: its card, and the ranked stat sheets behind it.
import type { BuildCard, SheetStat } from '@orvane/shared';
import {
  type Band,
  bandOf,
  type ChampionFold,
  ChampionFolder,
  PERCENTILE_MIN_N,
  percentile,
  RANKED_TOP_BAND_MIN_RATING,
  type SetContext,
} from '@orvane/stats';
import type { LinedUpBuild } from '@orvane/store/types';
import type { RankedFigure } from '../catalog/unit-sheet.ts';

/** Plain data, so that it can come from another thread. */
export interface ChampionBuilds extends ChampionFold {
  templateId: number;
  /** As recorded with its newest build. */
  name: string | null;
  /** Builds of players who are not known: each counts as one more player. */
  unknownPlayers: number;
  stats: BuildCard['stats'];
}

/** Takes the builds of one Champion, the newest first. Each player counts with the first one. */
export class ChampionTally {
  readonly #newest: LinedUpBuild;
  readonly #folder: ChampionFolder;
  readonly #sheets = { top: new Sheets(), field: new Sheets() };
  readonly #players = new Set<string>();
  #unknownPlayers = 0;

  constructor(newest: LinedUpBuild, catalog: SetContext) {
    this.#newest = newest;
    this.#folder = new ChampionFolder(catalog);
  }

  add(build: LinedUpBuild, figures: () => RankedFigure[] | null): void {
    // Whoever wears the same gear and potentials is taken for the same player when nobody is named.
    const player = build.player ?? JSON.stringify([build.equipment, build.potentials]);
    if (this.#players.has(player)) return;
    this.#players.add(player);
    if (build.player === null) this.#unknownPlayers++;
    const band = bandOf(build.rating, RANKED_TOP_BAND_MIN_RATING);
    this.#folder.add(build, band);
    // The field's sheets count only while the top band has too few.
    if (band === 'top' || this.#sheets.top.read < PERCENTILE_MIN_N) this.#sheets[band].add(figures());
  }

  result(): ChampionBuilds {
    const fold = this.#folder.result();
    const { templateId, name } = this.#newest;
    const stats = fold.card && statsOf(this.#sheets);
    return { ...fold, templateId, name, unknownPlayers: this.#unknownPlayers, stats };
  }
}

/** The ranked figures of many builds. */
class Sheets {
  read = 0;
  held = 0;
  readonly figures = new Map<SheetStat, { percent: boolean; values: number[] }>();

  add(sheet: readonly RankedFigure[] | null): void {
    if (sheet === null) {
      this.held++;
      return;
    }
    this.read++;
    for (const { stat, ranked, percent } of sheet) {
      this.figures.getOrInsertComputed(stat, () => ({ percent, values: [] })).values.push(ranked);
    }
  }
}

/** The top band alone when it has sheets enough, else all. */
function statsOf({ top, field }: Record<Band, Sheets>): BuildCard['stats'] {
  const isTop = top.read >= PERCENTILE_MIN_N;
  const counted = isTop ? [top] : [top, field];
  const total = (count: (sheets: Sheets) => number) =>
    counted.reduce((sum, sheets) => sum + count(sheets), 0);
  const n = total(({ read }) => read);
  const held = total(({ held }) => held);
  if (n === 0) return null;
  const stats = new Set(counted.flatMap(({ figures }) => [...figures.keys()]));
  const rows = Array.from(stats, (stat) => {
    const found = counted.flatMap(({ figures }) => figures.get(stat) ?? []);
    const values = found.flatMap(({ values }) => values).sort((a, b) => a - b);
    const at = (q: number) => (n < PERCENTILE_MIN_N ? null : percentile(values, q));
    const avg = values.reduce((sum, value) => sum + value, 0) / n;
    return { stat, percent: found[0]!.percent, avg, p25: at(0.25), p75: at(0.75) };
  });
  return { band: isTop ? 'top' : 'all', n, held, rows };
}
