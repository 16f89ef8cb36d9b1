// Sums up the builds of one Champion, and the ranked stat sheets behind them.
import type { BuildCard, SheetStat } from '@orvane/shared';
import {
  addUp,
  type Band,
  bandOf,
  type ChampionCounts,
  type ChampionFold,
  ChampionFolder,
  foldChampion,
  PERCENTILE_MIN_N,
  percentile,
  RANKED_TOP_BAND_MIN_RATING,
  type SetContext,
} from '@orvane/stats';
import type { LinedUpBuild } from '@orvane/store/types';
import type { RankedFigure } from '../catalog/ranked-figures.ts';

/** What some players' builds of a Champion add up to. Plain data, so that it can come from another thread. */
export interface ChampionTally {
  templateId: number;
  /** As recorded with its newest build. */
  newest: { playedAt: string; name: string | null };
  counts: {
    builds: ChampionCounts;
    /** Builds of players who are not known: each counts as one more player. */
    unknownPlayers: number;
    sheets: Record<Band, Sheets>;
  };
}

/** The ranked figures of many builds. */
interface Sheets {
  read: number;
  held: number;
  figures: Map<SheetStat, { percent: boolean; values: number[] }>;
}

/** Takes builds of all Champions, the newest first. Each player counts with the first one of a Champion. */
export class ChampionTallies {
  readonly #catalog: SetContext;
  readonly #champions = new Map<
    number,
    { tally: ChampionTally; folder: ChampionFolder; players: Set<string> }
  >();

  constructor(catalog: SetContext) {
    this.#catalog = catalog;
  }

  add(build: LinedUpBuild, figures: () => RankedFigure[] | null): void {
    const { tally, folder, players } = this.#champions.getOrInsertComputed(build.templateId, () => {
      const folder = new ChampionFolder(this.#catalog);
      return { tally: newTally(build, folder.counts), folder, players: new Set() };
    });
    // Whoever wears the same gear and known potentials is taken for the same player when nobody is named.
    const player =
      build.player ?? JSON.stringify([build.equipment, build.potentials.filter(({ id }) => id !== null)]);
    if (players.has(player)) return;
    players.add(player);
    const { counts } = tally;
    if (build.player === null) counts.unknownPlayers++;
    const band = bandOf(build.rating, RANKED_TOP_BAND_MIN_RATING);
    folder.add(build, band);
    // The field's sheets count only while the top band has too few.
    const { sheets } = counts;
    if (band === 'top' || sheets.top.read < PERCENTILE_MIN_N) addSheet(sheets[band], figures());
  }

  tallies(): ChampionTally[] {
    return Array.from(this.#champions.values(), ({ tally }) => tally);
  }
}

function newTally({ templateId, playedAt, name }: LinedUpBuild, builds: ChampionCounts): ChampionTally {
  const sheets = { top: noSheets(), field: noSheets() };
  return { templateId, newest: { playedAt, name }, counts: { builds, unknownPlayers: 0, sheets } };
}

function noSheets(): Sheets {
  return { read: 0, held: 0, figures: new Map() };
}

function addSheet(sheets: Sheets, figures: readonly RankedFigure[] | null): void {
  if (figures === null) {
    sheets.held++;
    return;
  }
  sheets.read++;
  for (const { stat, ranked, percent } of figures) {
    sheets.figures.getOrInsertComputed(stat, () => ({ percent, values: [] })).values.push(ranked);
  }
}

/** A Champion's builds summed up. */
export interface ChampionBuilds extends ChampionFold, Omit<ChampionCounts, 'bosses'> {
  templateId: number;
  name: string | null;
  unknownPlayers: number;
  stats: BuildCard['stats'];
}

/** Joins the tallies of different players, and sums up each Champion. */
export function championBuilds(tallies: readonly ChampionTally[], catalog: SetContext): ChampionBuilds[] {
  const joined = new Map<number, ChampionTally>();
  for (const tally of tallies) {
    const other = joined.get(tally.templateId);
    if (other) {
      addUp(other.counts, tally.counts);
      if (tally.newest.playedAt > other.newest.playedAt) other.newest = tally.newest;
    } else joined.set(tally.templateId, tally);
  }
  return Array.from(joined.values(), ({ templateId, newest: { name }, counts }) => {
    const { unknownPlayers, sheets } = counts;
    const { bosses: _, ...builds } = counts.builds;
    const fold = foldChampion(counts.builds, catalog);
    return { templateId, name, unknownPlayers, ...builds, ...fold, stats: fold.card && statsOf(sheets) };
  });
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
