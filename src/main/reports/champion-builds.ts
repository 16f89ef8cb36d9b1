// Sums up the builds of one Champion, and the ranked stat sheets behind them.
import type { BuildCard } from '@orvane/shared';
import {
  type Band,
  bandOf,
  type ChampionFold,
  ChampionTally,
  PERCENTILE_MIN_N,
  percentile,
  playerOf,
  type SetContext,
} from '@orvane/stats';
import type { LinedUpBuild } from '@orvane/store/types';
import type { RankedFigure } from '../catalog/ranked-figures.ts';

/** What the builds of a Champion add up to. */
interface Tally {
  /** As recorded with the newest build. */
  name: string | null;
  players: Set<string>;
  /** Builds of players who are not known: each counts as one more player. */
  unknownPlayers: number;
  builds: ChampionTally;
  sheets: Record<Band, Sheets>;
}

/** The ranked sheets of many builds, and how many more were held. */
interface Sheets {
  read: RankedFigure[][];
  held: number;
}

/** A Champion's builds summed up. */
export interface ChampionBuilds extends ChampionFold {
  templateId: number;
  name: string | null;
  unknownPlayers: number;
  stats: BuildCard['stats'];
}

/** Takes builds of all Champions, the newest first. A player counts once for each Champion, with the newest build. */
export class ChampionTallies {
  readonly #catalog: SetContext;
  readonly #champions = new Map<number, Tally>();

  constructor(catalog: SetContext) {
    this.#catalog = catalog;
  }

  add(build: LinedUpBuild, figures: () => RankedFigure[] | null): void {
    const tally = this.#champions.getOrInsertComputed(build.templateId, () => ({
      name: build.name,
      players: new Set(),
      unknownPlayers: 0,
      builds: new ChampionTally(this.#catalog),
      sheets: { top: { read: [], held: 0 }, field: { read: [], held: 0 } },
    }));
    const player = playerOf(build);
    if (tally.players.has(player)) return;
    tally.players.add(player);
    if (build.player === null) tally.unknownPlayers++;
    const band = bandOf(build.rating);
    tally.builds.add(build, band);
    // Sheets of the field are read only while the top band has too few of its own.
    const { sheets } = tally;
    if (band === 'field' && sheets.top.read.length >= PERCENTILE_MIN_N) return;
    const sheet = figures();
    if (sheet === null) sheets[band].held++;
    else sheets[band].read.push(sheet);
  }

  sumUp(): ChampionBuilds[] {
    return Array.from(this.#champions, ([templateId, { name, unknownPlayers, builds, sheets }]) => {
      const fold = builds.fold();
      return { templateId, name, unknownPlayers, ...fold, stats: fold.card && statsOf(sheets) };
    });
  }
}

/** The top band alone when it has sheets enough, else all. */
function statsOf({ top, field }: Record<Band, Sheets>): BuildCard['stats'] {
  const isTop = top.read.length >= PERCENTILE_MIN_N;
  const read = isTop ? top.read : [...top.read, ...field.read];
  const held = isTop ? top.held : top.held + field.held;
  const n = read.length;
  if (n === 0) return null;
  // All sheets have the same figures in the same order.
  const rows = read[0]!.map(({ stat, percent }, place) => {
    const values = read.map((figures) => figures[place]!.ranked).sort((a, b) => a - b);
    const at = (q: number) => (n < PERCENTILE_MIN_N ? null : percentile(values, q));
    const avg = values.reduce((sum, value) => sum + value, 0) / n;
    return { stat, percent, avg, p25: at(0.25), p75: at(0.75) };
  });
  return { band: isTop ? 'top' : 'all', n, held, rows };
}
