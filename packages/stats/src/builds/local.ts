// Folds the builds in the player's own store into one build card per Champion.
import type { StoredUnitBuild } from '@orvane/store/types';
import { isRecord } from '../values.ts';
import { GATES } from './gates.ts';
import {
  bandOf,
  computeRankedBuilds,
  isNewer,
  RANKED_MODE,
  RANKED_TOP_BAND_MIN_RATING,
  type RankedFoldReport,
  TEAMS,
} from './ranked.ts';
import { PERCENTILE_MIN_N } from './rounding.ts';
import type {
  Band,
  ChampionBuildCard,
  Gates,
  ItemToSet,
  SetContext,
  SkipRecord,
  WireMatch,
  WirePotential,
  WireSide,
  WireUnit,
} from './types.ts';

/** The one season in which every stored row lies unless told otherwise. */
export const LOCAL_SEASON_KEY = 'local';

export interface LocalFoldOptions {
  catalog: SetContext;
  seasonOf?: (playedAt: string) => string;
  /** Oldest first. */
  seasonOrder?: readonly string[];
  topMinRating?: number;
}

interface LocalFold {
  report: RankedFoldReport & {
    /** Match sides with a unit, those of them without a known player, and potentials without an id. */
    sides: number;
    sidesWithoutPlayer: number;
    unknownPotentials: number;
  };
  cards: ChampionBuildCard[];
  skipped: SkipRecord[];
  gates: Readonly<Gates>;
  topMinRating: number;
  percentileMinN: number;
}

interface LocalMatches {
  matches: WireMatch[];
  sides: number;
  sidesWithoutPlayer: number;
  unknownPotentials: number;
}

interface KeptUnit<Unit extends StoredUnitBuild = StoredUnitBuild> {
  unit: Unit;
  band: Band;
}

const localSeason = () => LOCAL_SEASON_KEY;

/** What the gear table says of sets and tiers; whatever it lacks is left out. */
export function equipSetContext(gearTable: unknown): SetContext {
  const { items, sets, itemInfo } = isRecord(gearTable) ? gearTable : {};
  return {
    itemToSet: Object.fromEntries(
      entriesOf(items).filter((entry): entry is [string, number] => typeof entry[1] === 'number'),
    ),
    sets: mapRecords(sets, ({ needParts }) => (typeof needParts === 'number' ? { needParts } : {})),
    itemInfo: isRecord(itemInfo)
      ? mapRecords(itemInfo, ({ tier }) => (typeof tier === 'number' ? { tier } : {}))
      : null,
  };
}

function entriesOf(table: unknown): [string, unknown][] {
  return isRecord(table) ? Object.entries(table) : [];
}

/** Reads each record of a table, and leaves out whatever else it holds. */
function mapRecords<Read>(
  table: unknown,
  read: (record: Record<string, unknown>) => Read,
): Record<string, Read> {
  return Object.fromEntries(
    entriesOf(table).flatMap(([id, entry]) => (isRecord(entry) ? [[id, read(entry)] as const] : [])),
  );
}

/** Shares the row's lists: copies of every stored piece would take most of the fold's time. */
export function wireUnitOf(unit: StoredUnitBuild): WireUnit {
  const { templateId, level, limitBreak, sigil, skillLevels, journey, equipment } = unit;
  const potentials = unit.potentials.filter((potential): potential is WirePotential => potential.id !== null);
  return {
    templateId,
    fielded: true,
    level,
    limitBreak,
    sigil,
    skillLevels,
    journey,
    potentials,
    equipment,
  };
}

function wireMatchesOf(
  rows: readonly StoredUnitBuild[],
  { seasonOf = localSeason }: Pick<LocalFoldOptions, 'seasonOf'> = {},
): LocalMatches {
  const matches = new Map<string, WireMatch & Required<Pick<WireMatch, 'teams'>>>();
  for (const row of rows) {
    const { matchId, playedAt } = row;
    const { teams } = matches.getOrInsertComputed(matchId, () => ({
      mode: RANKED_MODE,
      matchId,
      playedAt,
      seasonKey: seasonOf(playedAt),
      teams: { Ateam: emptySide(), Bteam: emptySide() },
    }));
    const side = teams[row.team];
    side.uid ??= row.player;
    if (row.ratingSource === 'observed') side.rating ??= row.rating;
    if (row.ratingSource === 'candidate') side.ratingCandidate ??= row.rating;
    side.units.push(wireUnitOf(row));
  }
  const sides = [...matches.values()]
    .flatMap(({ teams }) => TEAMS.map((team) => teams[team]))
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

/** Adds the sets that were recorded for gear that the gear table lacks. */
export function learnSets(itemToSet: ItemToSet, { equipment }: StoredUnitBuild): void {
  for (const { templateId, setId } of equipment) {
    if (templateId !== null && setId !== null) itemToSet[templateId] ??= setId;
  }
}

/**
 * Needs all builds at once. The window sums them up player by player (src/main/reports/champion-builds.ts), and tests
 * hold it to what this and `keptBuilds` answer.
 */
export function foldLocalBuilds(rows: readonly StoredUnitBuild[], options: LocalFoldOptions): LocalFold {
  const { catalog, seasonOrder = [LOCAL_SEASON_KEY], topMinRating = RANKED_TOP_BAND_MIN_RATING } = options;
  const { matches, ...counts } = wireMatchesOf(rows, options);
  const itemToSet = { ...catalog.itemToSet };
  for (const row of rows) learnSets(itemToSet, row);
  const { docs, skipped, report } = computeRankedBuilds(matches, {
    ...catalog,
    itemToSet,
    seasonOrder,
    topMinRating,
    liveSeasonKey: seasonOrder.at(-1) ?? LOCAL_SEASON_KEY,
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

/** The builds that the fold keeps, as their stored rows and before any check, in the order in which their keys came up. */
export function keptBuilds<Unit extends StoredUnitBuild>(
  rows: readonly Unit[],
  options: Pick<LocalFoldOptions, 'seasonOf' | 'topMinRating'> = {},
): KeptUnit<Unit>[] {
  const { seasonOf = localSeason, topMinRating = RANKED_TOP_BAND_MIN_RATING } = options;
  const ratings = new Map<string, Pick<WireSide, 'rating' | 'ratingCandidate'>>();
  const sideKeyOf = ({ matchId, team }: StoredUnitBuild) => `${matchId}|${team}`;
  for (const row of rows) {
    const side = ratings.getOrInsertComputed(sideKeyOf(row), emptySide);
    if (row.ratingSource === 'observed') side.rating ??= row.rating;
    if (row.ratingSource === 'candidate') side.ratingCandidate ??= row.rating;
  }
  const kept = new Map<string, { unit: Unit; playedMs: number; matchId: string }>();
  for (const unit of rows) {
    const key = `${seasonOf(unit.playedAt)}|${playerTextOf(unit)}|${unit.templateId}`;
    const build = { unit, playedMs: Date.parse(unit.playedAt), matchId: unit.matchId };
    const earlier = kept.get(key);
    if (!earlier || isNewer(build, earlier)) kept.set(key, build);
  }
  return [...kept.values()].map(({ unit }) => {
    const { rating, ratingCandidate } = ratings.get(sideKeyOf(unit))!;
    return { unit, band: bandOf(rating ?? ratingCandidate, topMinRating) };
  });
}

function playerTextOf(unit: StoredUnitBuild): string {
  if (unit.player) return `u:${unit.player}`;
  const { equipment, potentials } = wireUnitOf(unit);
  return `b:${JSON.stringify({ equipment, potentials })}`;
}
