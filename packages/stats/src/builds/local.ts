// Folds all builds of the player's own store at once. A large history does not fit into memory that way, so the window
// folds them one at a time (champion-fold.ts). Tests compare the two results.
import type { StoredUnitBuild } from '@orvane/store/types';
import { GATES } from './gates.ts';
import {
  bandOf,
  computeRankedBuilds,
  isNewer,
  RANKED_MODE,
  RANKED_TOP_BAND_MIN_RATING,
  type RankedFoldReport,
} from './ranked.ts';
import { PERCENTILE_MIN_N } from './rounding.ts';
import { itemToSetWithRows } from './set-context.ts';
import type {
  Band,
  ChampionBuildCard,
  Gates,
  SetContext,
  SkipRecord,
  WireMatch,
  WirePotential,
  WireSide,
  WireUnit,
} from './types.ts';

/** The season of every stored row, unless `seasonOf` tells seasons apart. */
export const LOCAL_SEASON_KEY = 'local';

export interface LocalFoldOptions {
  catalog: SetContext;
  seasonOf?: (playedAt: string) => string;
  /** Oldest first. */
  seasonOrder?: readonly string[];
  topMinRating?: number;
}

interface SideCounts {
  /** Sides of matches that have at least one unit. */
  sides: number;
  sidesWithoutPlayer: number;
  /** Potentials without an id. */
  unknownPotentials: number;
}

/** The cards, with the thresholds that they were made by. */
interface LocalFold {
  report: RankedFoldReport & SideCounts;
  cards: ChampionBuildCard[];
  skipped: SkipRecord[];
  gates: Readonly<Gates>;
  topMinRating: number;
  percentileMinN: number;
}

interface KeptUnit {
  unit: StoredUnitBuild;
  band: Band;
}

const localSeason = () => LOCAL_SEASON_KEY;

/** Leaves out potentials without an id. Lists are shared with the row, because copying all gear would be slow. */
export function wireUnitOf(unit: StoredUnitBuild): WireUnit {
  const { templateId, level, limitBreak, sigil, skillLevels, journey, equipment } = unit;
  const potentials = unit.potentials.filter((potential): potential is WirePotential => potential.id !== null);
  return { templateId, fielded: true, level, limitBreak, sigil, skillLevels, journey, potentials, equipment };
}

function wireMatchesOf(
  rows: readonly StoredUnitBuild[],
  { seasonOf = localSeason }: LocalFoldOptions,
): SideCounts & { matches: WireMatch[] } {
  const matches = new Map<string, WireMatch>();
  for (const row of rows) {
    const { matchId, playedAt } = row;
    const match = matches.getOrInsertComputed(matchId, () => ({
      mode: RANKED_MODE,
      matchId,
      playedAt,
      seasonKey: seasonOf(playedAt),
      teams: { Ateam: emptySide(), Bteam: emptySide() },
    }));
    const side = match.teams![row.team];
    side.uid ??= row.player;
    rateSide(side, row);
    side.units.push(wireUnitOf(row));
  }
  const sides = [...matches.values()]
    .flatMap(({ teams }) => Object.values(teams!))
    .filter(({ units }) => units.length > 0);
  return {
    matches: [...matches.values()],
    sides: sides.length,
    sidesWithoutPlayer: sides.filter(({ uid }) => uid === null).length,
    unknownPotentials: rows.flatMap(({ potentials }) => potentials).filter(({ id }) => id === null).length,
  };
}

function emptySide(): WireSide {
  return { uid: null, rating: null, ratingCandidate: null, units: [] };
}

/** A side has one rating: the first that is known of any of its rows. */
function rateSide(side: WireSide, { rating, ratingSource }: StoredUnitBuild): void {
  if (ratingSource === 'observed') side.rating ??= rating;
  if (ratingSource === 'candidate') side.ratingCandidate ??= rating;
}

export function foldLocalBuilds(rows: readonly StoredUnitBuild[], options: LocalFoldOptions): LocalFold {
  const { catalog, seasonOrder = [LOCAL_SEASON_KEY], topMinRating = RANKED_TOP_BAND_MIN_RATING } = options;
  const { matches, ...counts } = wireMatchesOf(rows, options);
  const { docs, skipped, report } = computeRankedBuilds(matches, {
    ...catalog,
    itemToSet: itemToSetWithRows(catalog, rows),
    seasonOrder,
    topMinRating,
    liveSeasonKey: seasonOrder.at(-1) ?? null,
  });
  return {
    report: { ...report, ...counts },
    cards: docs,
    skipped,
    gates: GATES,
    topMinRating,
    percentileMinN: PERCENTILE_MIN_N,
  };
}

/** The stored rows of the builds that the fold keeps: each player's newest of every unit, before any check. */
export function keptBuilds(
  rows: readonly StoredUnitBuild[],
  { seasonOf = localSeason, topMinRating }: Pick<LocalFoldOptions, 'seasonOf' | 'topMinRating'> = {},
): KeptUnit[] {
  const sides = new Map<string, WireSide>();
  const kept = new Map<
    string,
    { unit: StoredUnitBuild; playedMs: number; matchId: string; side: WireSide }
  >();
  for (const unit of rows) {
    const { matchId, playedAt, team, templateId } = unit;
    const side = sides.getOrInsertComputed(`${matchId}|${team}`, emptySide);
    rateSide(side, unit);
    const key = `${seasonOf(playedAt)}|${playerOf(unit)}|${templateId}`;
    const build = { unit, playedMs: Date.parse(playedAt), matchId, side };
    const earlier = kept.get(key);
    if (!earlier || isNewer(build, earlier)) kept.set(key, build);
  }
  return Array.from(kept.values(), ({ unit, side }) => ({
    unit,
    band: bandOf(side.rating ?? side.ratingCandidate, topMinRating),
  }));
}

/**
 * The player of a build. Unnamed players with the same gear and known potentials are taken for one. Equal builds make
 * equal texts here, because stored builds have their fields in a fixed order.
 */
export function playerOf({ player, equipment, potentials }: StoredUnitBuild): string {
  return player ?? JSON.stringify([equipment, potentials.filter(({ id }) => id !== null)]);
}
