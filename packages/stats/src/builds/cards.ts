// Folds the cells of all seasons into one build card per Champion.

import { newestSwapTest } from './boss-swap.ts';
import { distributionsOf } from './card-distributions.ts';
import { potentialSharesOf, potentialTiers } from './card-potentials.ts';
import { pickSubstatBlock } from './card-substats.ts';
import { trajectoriesOf } from './card-trajectories.ts';
import { type ChampionCell, type CountedCell, championCells } from './champion-cells.ts';
import { type Counts, inc, keyAsc } from './counts.ts';
import { DEFAULT_WEIGHTS, GATES, kishEss, provenanceLabel, seasonWeights, tierOf } from './gates.ts';
import {
  addPatterns,
  addRows,
  newPatternTally,
  noRows,
  patternDoc,
  rankPatterns,
  seasonObject,
  sharePatterns,
} from './patterns.ts';
import { round1, round4 } from './rounding.ts';
import type {
  BandCount,
  ChampionBuildCard,
  PatternDoc,
  SeasonCell,
  SetTable,
  SharedFold,
  SkipRecord,
  SourceSeason,
  Weights,
} from './types.ts';

type Season = Omit<SourceSeason, 'live'>;

/** Options for cards that are stored and renewed each season. The builds report stores none, and gives only `sets`. */
export interface CardContext {
  weights?: Partial<Weights>;
  sets?: SetTable;
  schemaVersion?: number;
  /** The seasons to fold; by default all that the documents name. */
  seasons?: readonly Season[];
  /** The season that is still on. */
  liveSeasonKey?: string | null;
  /** The previous cards by unit key. */
  prevDocs?: ReadonlyMap<string, ChampionBuildCard>;
  builtAt?: string | null;
}

/**
 * Works in two passes. The first walks the seasons, noting when each potential was first seen and
 * gathering the cells by unit key. The second folds each key into either a card or a skip record.
 * The passes cannot be merged, because the fold reads the finished firstSeen map.
 */
export function computeCharacterBuilds(
  overallDocs: readonly SeasonCell[],
  context: CardContext = {},
): { docs: ChampionBuildCard[]; skipped: SkipRecord[] } {
  const sourceSeasons = sourceSeasonsOf(overallDocs, context);
  const weights = { ...DEFAULT_WEIGHTS, ...context.weights };
  const firstSeen = new Map<string, number>();
  const cellsByKey = new Map<string, ChampionCell[]>();
  // The seasons must come oldest first. getOrInsert keeps the first id it is given, which is then
  // the earliest, and the cells of a key end up in season order, which foldChampion uses to find
  // the newest slug.
  for (const { seasonKey, seasonId } of sourceSeasons) {
    // When the context names the seasons, documents of other seasons match none of them and are
    // left out.
    for (const doc of overallDocs.filter((cell) => cell.seasonKey === seasonKey)) {
      for (const { bands } of doc.units) {
        // Looks at the units of all Champions, so a potential counts as seen for one Champion as
        // soon as another has taken it.
        for (const potential of Object.keys(bands.all.potentials)) firstSeen.getOrInsert(potential, seasonId);
      }
      for (const [key, cell] of championCells(doc)) cellsByKey.getOrInsertComputed(key, () => []).push(cell);
    }
  }
  const shared: SharedFold = {
    weights,
    seasonWeights: seasonWeights(sourceSeasons, weights),
    sourceSeasons,
    sets: context.sets ?? {},
    firstSeen,
    prevDocs: context.prevDocs ?? new Map(),
    builtAt: context.builtAt ?? null,
    schemaVersion: context.schemaVersion ?? 1,
  };
  const folded = [...cellsByKey].map(([key, cells]) => foldChampion(key, cells, shared));
  return {
    docs: folded.flatMap(({ doc }) => doc ?? []).sort(byRows),
    skipped: folded.flatMap(({ skipped }) => skipped ?? []).sort(byRows),
  };
}

type Keyed = Pick<SkipRecord, 'key' | 'n'>;

/**
 * Puts the most rows first and settles ties by key, so the order does not depend on the input.
 */
function byRows(a: Keyed, b: Keyed): number {
  return b.n.all - a.n.all || keyAsc(a.key, b.key);
}

/** The oldest first. */
function sourceSeasonsOf(
  docs: readonly SeasonCell[],
  { seasons = [], liveSeasonKey }: CardContext,
): SourceSeason[] {
  // An empty list of seasons is treated like a missing one. Without a liveSeasonKey no season is
  // marked as live.
  return (seasons.length > 0 ? seasons : seasonsOfDocs(docs))
    .map((season) => ({ ...season, live: season.seasonKey === liveSeasonKey }))
    .sort((a, b) => a.seasonId - b.seasonId);
}

/** The seasons that the documents name, each with the instant of its newest data. */
function seasonsOfDocs(docs: readonly SeasonCell[]): Season[] {
  // groupBy makes no empty groups, so each has a last cell and reduce needs no starting value. The
  // season id is read from the last cell, which takes for granted that documents with one season
  // key share one id.
  return Array.from(
    Map.groupBy(docs, ({ seasonKey }) => seasonKey),
    ([seasonKey, cells]) => ({
      seasonKey,
      seasonId: cells.at(-1)!.seasonId,
      sourceCapturedAt: cells.map(({ sourceCapturedAt }) => sourceCapturedAt).reduce(laterOf),
    }),
  );
}

function laterOf(a: string | null, b: string | null): string | null {
  // On a tie the first instant is kept.
  return capturedMs(b) > capturedMs(a) ? b : a;
}

/** An instant that is missing or unreadable counts as the oldest. */
function capturedMs(instant: string | null): number {
  // Date.parse gives NaN for such text, and comparisons with NaN are false. Without the 0, an
  // unreadable instant that came first would be kept over a real one.
  return Date.parse(instant ?? '') || 0;
}

/**
 * Returns either a card or a skip record, and null for the other. Potentials, trajectories and
 * patterns draw on several seasons, while substats and distributions use the displayed season
 * alone.
 */
function foldChampion(
  key: string,
  cells: readonly ChampionCell[],
  shared: SharedFold,
): { doc: ChampionBuildCard | null; skipped: SkipRecord | null } {
  const { weights, sourceSeasons } = shared;
  const seasonsAsc = sourceSeasons.map(({ seasonKey }) => seasonKey);
  const total = noRows();
  const bySeason = new Map<string, BandCount>();
  // Presence is added for cells without blocks too, so n can be larger than the number of rows
  // behind the patterns and potentials.
  for (const { seasonKey, presence } of cells) {
    addRows(total, presence);
    addRows(bySeason.getOrInsertComputed(seasonKey, noRows), presence);
  }
  const nBySeason = new Map([...bySeason].map(([season, { all }]) => [season, all]));
  const ess = round1(kishEss(nBySeason, shared.seasonWeights));
  const gameId = gameIdOf(key, cells);
  // A Champion with exactly thinMinN rows still gets a card. The rows are not weighted here, so
  // old seasons count in full.
  if (total.all < GATES.thinMinN) {
    return { doc: null, skipped: { key, gameId, n: total, ess, reason: 'below-thin-min-n' } };
  }

  const seasonsWithData = seasonsAsc.filter((season) => (nBySeason.get(season) ?? 0) > 0);
  const seasonsDesc = seasonsWithData.toReversed();
  const tier = tierOf({ ess, nAll: total.all, nBySeason, sourceSeasonsAsc: seasonsAsc });
  const { displaySeasonKey, cellSeasons, asOfSeasonKey } = tier;
  // With fewer than two cell seasons there is no previous one. potentialTiers then marks nothing
  // as rising.
  const prevSeasonKey = cellSeasons.at(-2) ?? null;

  const counted = cells.filter(isCounted);
  const displayCells = counted.filter(({ seasonKey }) => seasonKey === displaySeasonKey);
  const displayBlocks = displayCells.map(({ blocks }) => blocks.all);
  // Gets the cells without blocks as well, because their presence belongs in the rows of each
  // boss.
  const patterns = patternsOf(cells, { displaySeasonKey, cellSeasons, seasonsDesc }, shared);
  // Shares are rounded, and can add up to more than 1.
  const shownShare = patterns.reduce((sum, { share }) => sum + share.weighted, 0);
  // A short name may change from season to season, so the newest one is shown.
  const slug = cells.findLast((cell) => cell.slug)?.slug;
  const substats = displaySeasonKey === null ? null : pickSubstatBlock(displayCells, displaySeasonKey);
  // This is the newest season of the whole run, not of this Champion, who may have no rows in it.
  // The card then shows zero rows for it.
  const newestSeasonKey = seasonsAsc.at(-1)!;

  const doc: ChampionBuildCard = {
    key,
    ...(slug && { slug }),
    gameId,
    schemaVersion: shared.schemaVersion,
    builtAt: shared.builtAt,
    sourceSeasons,
    weights,
    gates: GATES,
    n: {
      ...total,
      ess,
      bySeason: seasonObject(seasonsWithData, bySeason),
      newest: { seasonKey: newestSeasonKey, ...(bySeason.get(newestSeasonKey) ?? noRows()) },
    },
    displaySeasonKey,
    seasonsWithData,
    tier: tier.tier,
    ...(asOfSeasonKey !== null && { asOfSeasonKey }),
    provenanceLabel: provenanceLabel(shared.seasonWeights, nBySeason, seasonsAsc),
    patterns,
    otherShare: patterns.length === 0 ? 0 : round4(Math.max(0, 1 - shownShare)),
    ...trajectoriesOf(counted, seasonsDesc),
    potentials: potentialTiers({
      shares: potentialSharesOf(counted, { displaySeasonKey, prevSeasonKey }, shared),
      prevCore: shared.prevDocs.get(key)?.potentials.core,
      hasPrevSeason: prevSeasonKey !== null,
    }),
    ...(substats && { substats }),
    ...distributionsOf(displayBlocks),
  };
  return { doc, skipped: null };
}

/** The game's id of a Champion. Without a counted build to name it, it is read from a key such as "g:1001". */
function gameIdOf(key: string, cells: readonly ChampionCell[]): number | null {
  const known = cells.find(({ gameId }) => gameId !== null)?.gameId;
  const digits = /^g:(\d+)$/.exec(key)?.[1];
  // The pattern must match the whole key, so "g:1001" gives 1001 and a key of another form gives
  // null.
  return known ?? (digits === undefined ? null : Number(digits));
}

function isCounted(cell: ChampionCell): cell is CountedCell {
  return cell.blocks !== null;
}

/**
 * Fills one tally from the cells, then tests it for differences between bosses, works out the
 * shares, ranks the patterns and turns them into documents. The later steps read the tally, so the
 * loop has to finish first.
 */
function patternsOf(
  cells: readonly ChampionCell[],
  seasons: {
    displaySeasonKey: string | null;
    cellSeasons: readonly string[];
    seasonsDesc: readonly string[];
  },
  { weights, seasonWeights, sets }: SharedFold,
): PatternDoc[] {
  const { displaySeasonKey, cellSeasons, seasonsDesc } = seasons;
  const tally = newPatternTally();
  const bossRows: Counts = new Map();
  for (const cell of cells) {
    const displayed = cell.seasonKey === displaySeasonKey;
    // This stands before the check for blocks so that the rows of a boss include cells whose
    // builds are not shown.
    if (displayed) inc(bossRows, cell.raidGroupId, cell.presence.all);
    const weight = seasonWeights.get(cell.seasonKey)!;
    if (isCounted(cell)) addPatterns(tally, cell, { weight, weights, sets, displayed });
  }
  const swap = newestSwapTest(tally.cells, seasonsDesc);
  return rankPatterns(sharePatterns(tally, displaySeasonKey), {
    ...tally,
    gates: GATES,
    cellSeasons,
    swap,
  }).map((pattern) => patternDoc(pattern, { cellSeasons, bossRows, gates: GATES }));
}
