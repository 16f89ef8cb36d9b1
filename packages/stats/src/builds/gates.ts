// How much each season counts, and how much data a card needs for each thing that it claims.
import type { Band, CardTier, Gates, Weights } from './types.ts';

/** The thresholds in use. Functions that decide by them take others as a parameter, to try them out. */
export const GATES: Readonly<Gates> = {
  thinMinN: 10,
  fullCardEss: 30,
  fullCardEssWithN: { ess: 25, n: 40 },
  seasonCellMinN: 10,
  patternMinShare: 0.2,
  patternMinN: 20,
  patternSeasonShare: 0.15,
  patternsMax: 3,
  nicheMinTop: 10,
  swapStrong: 0.2,
  swapMinN: 20,
  coreIn: 0.75,
  coreOut: 0.65,
  common: 0.4,
  risingNewest: 0.25,
  risingPrev: 0.05,
  potentialsTop: 16,
  provenanceWeight: 0.15,
};

export const DEFAULT_WEIGHTS: Readonly<Weights> = { halfLifeSeasons: 1, topBandAlpha: 3 };

interface TierResult {
  tier: CardTier;
  /** Whether there are rows enough. The card is thin all the same when no single season has enough. */
  fullCard: boolean;
  /** The season that the card describes: the newest with rows enough. */
  displaySeasonKey: string | null;
  /** All seasons with rows enough. */
  cellSeasons: string[];
  /** The season that a full card has to name, since it is not the newest; else null. */
  asOfSeasonKey: string | null;
}

/** The weight of each season: 1 for the newest, halved for every half-life before it. Empty seasons take time, too. */
export function seasonWeights(
  sourceSeasons: readonly { seasonKey: string; seasonId: number }[],
  { halfLifeSeasons }: Weights,
): Map<string, number> {
  const ascending = sourceSeasons.toSorted((a, b) => a.seasonId - b.seasonId);
  const newest = ascending.length - 1;
  return new Map(
    ascending.map(({ seasonKey }, index) => [seasonKey, 0.5 ** ((newest - index) / halfLifeSeasons)]),
  );
}

/** Kish's effective sample size: how many equally weighted rows the weighted ones are worth. */
export function kishEss(
  countsBySeason: ReadonlyMap<string, number>,
  weightsBySeason: ReadonlyMap<string, number>,
): number {
  let sum = 0;
  let squares = 0;
  for (const [season, count] of countsBySeason) {
    const weight = weightsBySeason.get(season) ?? 0;
    sum += weight * count;
    squares += weight * weight * count;
  }
  return squares > 0 ? (sum * sum) / squares : 0;
}

/** What one row adds to its pattern's vote. */
export function voteWeight(weight: number, band: Band, { topBandAlpha }: Weights): number {
  return weight * (band === 'top' ? topBandAlpha : 1);
}

export function tierOf(
  stats: {
    ess: number;
    nAll: number;
    nBySeason: ReadonlyMap<string, number>;
    sourceSeasonsAsc: readonly string[];
  },
  gates: Readonly<Gates> = GATES,
): TierResult {
  const { ess, nAll, nBySeason, sourceSeasonsAsc } = stats;
  const isCell = (season: string) => (nBySeason.get(season) ?? 0) >= gates.seasonCellMinN;
  const cellSeasons = sourceSeasonsAsc.filter(isCell);
  const displaySeasonKey = cellSeasons.at(-1) ?? null;
  const { ess: lowerEss, n } = gates.fullCardEssWithN;
  const fullCard = ess >= gates.fullCardEss || (ess >= lowerEss && nAll >= n);
  const result = { fullCard, displaySeasonKey, cellSeasons, asOfSeasonKey: null };
  if (!fullCard || displaySeasonKey === null) return { ...result, tier: 'thin' };
  if (displaySeasonKey !== sourceSeasonsAsc.at(-1)) {
    return { ...result, tier: 'asOf', asOfSeasonKey: displaySeasonKey };
  }
  return { ...result, tier: cellSeasons.length === 1 ? 'currentOnly' : 'established' };
}

/** The seasons that a card mainly rests on, and whether one between them has too few rows. */
export function provenanceLabel(
  weightBySeason: ReadonlyMap<string, number>,
  nBySeason: ReadonlyMap<string, number>,
  sourceSeasonsAsc: readonly string[],
  gates: Readonly<Gates> = GATES,
): { seasons: string[]; gapped: boolean } {
  const rowsOf = (season: string) => nBySeason.get(season) ?? 0;
  const massOf = (season: string) => (weightBySeason.get(season) ?? 0) * rowsOf(season);
  const total = sourceSeasonsAsc.reduce((sum, season) => sum + massOf(season), 0);
  const seasons = sourceSeasonsAsc.filter(
    (season) => rowsOf(season) >= gates.seasonCellMinN && massOf(season) / total >= gates.provenanceWeight,
  );
  const [first, last] = [seasons[0], seasons.at(-1)];
  if (first === undefined || last === undefined) return { seasons, gapped: false };
  const span = sourceSeasonsAsc.slice(sourceSeasonsAsc.indexOf(first), sourceSeasonsAsc.indexOf(last));
  return { seasons, gapped: span.some((season) => rowsOf(season) < gates.seasonCellMinN) };
}
