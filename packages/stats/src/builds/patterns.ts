// Finds the build patterns of a Champion and ranks them by weighted votes. A pattern is an anchor set together with the
// main stat of the ring.

import type { SeasonSwapTest } from './boss-swap.ts';
import type { CountedCell } from './champion-cells.ts';
import { type Counts, inc, keyAsc, modalOf, objFromMap } from './counts.ts';
import { voteWeight } from './gates.ts';
import { anchorSetOf, fillerSetOf, patternKeyOf, splitComboKey } from './gear-keys.ts';
import { round4 } from './rounding.ts';
import type {
  BandCount,
  Gates,
  Niche,
  NicheRef,
  PatternDoc,
  PatternShares,
  SetTable,
  Weights,
} from './types.ts';

interface PatternAcc {
  id: string;
  anchorSetId: number | null;
  ring: string | null;
  vote: number;
  all: number;
  top: number;
  bySeason: Map<string, BandCount>;
  /** Rows of the displayed season by boss. */
  byBoss: Map<string, BandCount>;
  /** Rows by the number of anchor pieces. */
  pieces: Counts;
  /** Rows by the set that completes the build. */
  twoPiece: Counts;
  /** Rows by main stat. */
  necklace: Counts;
  shoes: Counts;
}

interface SharedPattern extends PatternAcc {
  share: PatternShares;
}

/** The patterns of one Champion, with the tables that they are measured against. */
export interface PatternTally {
  patterns: Map<string, PatternAcc>;
  seasonRows: Map<string, BandCount>;
  /** Rows of the displayed season by pattern. The most frequent pattern is the band's favourite. */
  displayTop: Counts;
  displayField: Counts;
  /** Rows by season, boss and pattern. */
  cells: Map<string, Map<number, Counts>>;
}

interface NicheOptions {
  gates: Readonly<Gates>;
  displayTop: Counts;
  displayField: Counts;
  swap: SeasonSwapTest | null;
}

interface RankOptions extends NicheOptions {
  cellSeasons: readonly string[];
  seasonRows: ReadonlyMap<string, BandCount>;
}

interface RankedPattern {
  acc: SharedPattern;
  order: number;
  niche: Niche | null;
  nicheRef?: NicheRef;
}

export function newPatternTally(): PatternTally {
  return {
    patterns: new Map(),
    seasonRows: new Map(),
    displayTop: new Map(),
    displayField: new Map(),
    cells: new Map(),
  };
}

/** Adds the builds of one season and boss. Where the top band has too few for a block, its votes weigh like others. */
export function addPatterns(
  tally: PatternTally,
  { seasonKey, raidGroupId, blocks }: CountedCell,
  context: { weight: number; weights: Weights; sets: SetTable; displayed: boolean },
): void {
  const { weight, weights, sets, displayed } = context;
  const bosses = tally.cells.getOrInsertComputed(seasonKey, () => new Map());
  const cellCounts = bosses.getOrInsertComputed(raidGroupId, () => new Map());
  for (const [comboKey, count] of Object.entries(blocks.all.combos)) {
    const topCount = blocks.top?.combos[comboKey] ?? 0;
    const fieldCount = count - topCount;
    const { combo, ring, necklace, shoes } = splitComboKey(comboKey);
    const anchor = anchorSetOf(combo);
    const id = patternKeyOf(anchor, ring);
    const pattern = tally.patterns.getOrInsertComputed(id, () => newPattern(id, anchor?.setId ?? null, ring));
    pattern.vote +=
      voteWeight(weight, 'top', weights) * topCount + voteWeight(weight, 'field', weights) * fieldCount;
    const rows = { all: count, top: topCount };
    addRows(pattern, rows);
    addRows(pattern.bySeason.getOrInsertComputed(seasonKey, noRows), rows);
    addRows(tally.seasonRows.getOrInsertComputed(seasonKey, noRows), rows);
    inc(cellCounts, id, count);
    if (displayed) {
      addRows(pattern.byBoss.getOrInsertComputed(`${raidGroupId}`, noRows), rows);
      inc(tally.displayTop, id, topCount);
      inc(tally.displayField, id, fieldCount);
    }
    if (anchor) inc(pattern.pieces, anchor.pieces, count);
    inc(pattern.twoPiece, fillerSetOf(combo, sets, anchor), count);
    if (necklace) inc(pattern.necklace, necklace, count);
    if (shoes) inc(pattern.shoes, shoes, count);
  }
}

function newPattern(id: string, anchorSetId: number | null, ring: string | null): PatternAcc {
  return {
    id,
    anchorSetId,
    ring,
    vote: 0,
    all: 0,
    top: 0,
    bySeason: new Map(),
    byBoss: new Map(),
    pieces: new Map(),
    twoPiece: new Map(),
    necklace: new Map(),
    shoes: new Map(),
  };
}

export function noRows(): BandCount {
  return { all: 0, top: 0 };
}

export function addRows(sum: BandCount, rows: BandCount): void {
  sum.all += rows.all;
  sum.top += rows.top;
}

/** Gives each pattern its share of all votes and rows. */
export function sharePatterns(tally: PatternTally, displaySeasonKey: string | null): SharedPattern[] {
  const patterns = [...tally.patterns.values()];
  const votes = patterns.reduce((sum, { vote }) => sum + vote, 0);
  const rows = patterns.reduce((sum, { all }) => sum + all, 0);
  const displayed = (rowsOf: ReadonlyMap<string, BandCount>) =>
    (displaySeasonKey !== null && rowsOf.get(displaySeasonKey)) || noRows();
  const newest = displayed(tally.seasonRows);
  return patterns.map((pattern) => {
    const own = displayed(pattern.bySeason);
    const share = {
      weighted: partOf(pattern.vote, votes),
      uniform: partOf(pattern.all, rows),
      newestAll: partOf(own.all, newest.all),
      newestTop: partOf(own.top, newest.top),
    };
    return { ...pattern, share };
  });
}

function partOf(part: number, whole: number): number {
  return whole === 0 ? 0 : part / whole;
}

/**
 * The patterns to show, the most voted first. The first is always shown. Any other must be frequent, and either hold
 * two seasons or be the favourite of the top band.
 */
export function rankPatterns(accs: readonly SharedPattern[], options: RankOptions): RankedPattern[] {
  const { gates, cellSeasons, seasonRows, displayTop } = options;
  const holdsSeason = (pattern: PatternAcc, season: string) => {
    const rows = seasonRows.get(season)?.all ?? 0;
    return rows > 0 && (pattern.bySeason.get(season)?.all ?? 0) / rows >= gates.patternSeasonShare;
  };
  const isShown = (pattern: SharedPattern) =>
    pattern.share.weighted >= gates.patternMinShare &&
    pattern.all >= gates.patternMinN &&
    (cellSeasons.filter((season) => holdsSeason(pattern, season)).length >= 2 ||
      isFavourite(pattern, displayTop, gates.nicheMinTop));
  return accs
    .toSorted((a, b) => b.vote - a.vote || b.all - a.all || keyAsc(a.id, b.id))
    .filter((pattern, place) => place === 0 || isShown(pattern))
    .slice(0, gates.patternsMax)
    .map((acc, place) => ({
      acc,
      order: place + 1,
      ...(place === 0 ? { niche: null } : nicheOf(acc, options)),
    }));
}

/** Whether a pattern is the most frequent of a band, with at least so many rows. */
function isFavourite({ id }: PatternAcc, band: Counts, minRows: number): boolean {
  const modal = modalOf(band);
  return modal?.key === id && modal.count >= minRows;
}

/** What sets a pattern apart from the first one. */
function nicheOf(pattern: SharedPattern, options: NicheOptions): Pick<RankedPattern, 'niche' | 'nicheRef'> {
  const { swap, displayTop, displayField, gates } = options;
  const nicheRef = swap && favouredBoss(pattern.id, swap);
  if (nicheRef) return { niche: 'bossSpecific', nicheRef };
  if (isFavourite(pattern, displayTop, gates.nicheMinTop) && !isFavourite(pattern, displayField, 1)) {
    return { niche: 'topFavourite' };
  }
  // Few votes for so many rows: most of them are from past seasons.
  return { niche: pattern.share.weighted < pattern.share.uniform / 2 ? 'legacy' : null };
}

/** The boss that favours a pattern while another boss has a strongly different favourite; of several, the largest. */
function favouredBoss(id: string, { bosses, pairs, seasonKey }: SeasonSwapTest): NicheRef | null {
  const strong = new Set(pairs.filter((pair) => pair.strong).flatMap(({ a, b }) => [a, b]));
  const favouring = bosses.filter(({ modal, raidGroupId }) => modal.key === id && strong.has(raidGroupId));
  const [first] = favouring.sort((a, b) => b.n - a.n || a.raidGroupId - b.raidGroupId);
  return first ? { raidGroupId: first.raidGroupId, seasonKey } : null;
}

export function patternDoc(
  { acc, order, niche, nicheRef }: RankedPattern,
  context: { cellSeasons: readonly string[]; bossRows: ReadonlyMap<string, number>; gates: Readonly<Gates> },
): PatternDoc {
  const { cellSeasons, bossRows, gates } = context;
  const { anchorSetId, share } = acc;
  const wellSeen = [...acc.byBoss].filter(([boss]) => (bossRows.get(boss) ?? 0) >= gates.seasonCellMinN);
  return {
    id: acc.id,
    anchor: anchorSetId === null ? null : { setId: anchorSetId, pieces: objFromMap(acc.pieces) },
    ring: acc.ring,
    order,
    vote: round4(acc.vote),
    n: { all: acc.all, top: acc.top },
    share: {
      weighted: round4(share.weighted),
      uniform: round4(share.uniform),
      newestAll: round4(share.newestAll),
      newestTop: round4(share.newestTop),
    },
    niche,
    ...(nicheRef && { nicheRef }),
    bySeason: seasonObject(cellSeasons, acc.bySeason),
    byBoss: objFromMap(new Map(wellSeen)),
    twoPiece: objFromMap(acc.twoPiece),
    mains: { necklace: objFromMap(acc.necklace), shoes: objFromMap(acc.shoes) },
  };
}

/** The entries of the seasons that have one, in the order of the seasons. */
export function seasonObject<Value>(
  seasonKeysAsc: readonly string[],
  map: ReadonlyMap<string, Value>,
): Record<string, Value> {
  const entries = seasonKeysAsc.flatMap((season) => {
    const value = map.get(season);
    return value === undefined ? [] : [[season, value] as const];
  });
  return Object.fromEntries(entries);
}
