// Makes build cards from ranked matches. In each season, only a player's newest build of a unit counts.
import { canonicalText } from '@orvane/base';
import { toBuildUnit } from './build-unit.ts';
import { type CardContext, computeCharacterBuilds } from './cards.ts';
import { addFindings, type BuildFindings, type BuildRow, noFindings, SeasonTally } from './season-tally.ts';
import type {
  Band,
  ChampionBuildCard,
  SeasonCell,
  SetContext,
  SkipRecord,
  WireMatch,
  WireSide,
  WireUnit,
} from './types.ts';
import { blowsFuse } from './usable-builds.ts';

export const RANKED_MODE = 'gauntlet-ranked';
const TEAMS = ['Ateam', 'Bteam'] as const;
/** The lowest rating of the top band. */
export const RANKED_TOP_BAND_MIN_RATING = 3200;

type Exclusion = 'notRanked' | 'disputed' | 'unplaced' | 'noSeason';

/** What was counted, excluded and dropped on the way. */
export interface RankedFoldReport extends BuildFindings {
  matches: number;
  used: number;
  excluded: Partial<Record<Exclusion, number>>;
  fieldedUnits: number;
  rows: number;
  players: number;
  /** Seasons that `seasonOrder` does not have. Their rows are left out. */
  unknownSeasons: string[];
  invariants: BuildFindings['invariants'] & { fuse: boolean };
}

interface SeasonRows {
  /** By player and unit. */
  rows: Map<string, BuildRow & PlayedBuild>;
  newestPlayedAt: string;
}

/** `seasons` and `weights` cannot be set: the seasons are those of the matches, and weigh as usual. */
interface RankedContext extends Partial<SetContext>, Omit<CardContext, 'weights' | 'seasons'> {
  topMinRating?: number;
  /** Oldest first. */
  seasonOrder?: readonly string[];
}

interface PlayedBuild {
  playedMs: number;
  matchId: string;
}

/**
 * Equal values give equal texts, whatever the order of their fields. NaN and the like are refused: `JSON.stringify`
 * writes them as null, which would make different builds look equal.
 */
export function canonicalJson(value: unknown): string {
  return canonicalText(value, (part) => {
    const what = typeof part === 'number' ? 'non-finite numbers' : `${typeof part} values`;
    throw new TypeError(`${what} cannot be canonicalised`);
  });
}

/**
 * Unknown players with the same gear and potentials are taken for one. Matches may come from any source, so their
 * fields may be in any order, and a player's name may be empty.
 */
function playerKeyOf({ uid }: WireSide, { equipment, potentials }: WireUnit): string {
  return uid ? `u:${uid}` : `b:${canonicalJson({ equipment, potentials })}`;
}

function exclusionOf(match: WireMatch): Exclusion | null {
  if (match.mode !== RANKED_MODE) return 'notRanked';
  if (match.disputed) return 'disputed';
  if (!match.teams) return 'unplaced';
  return match.seasonKey === null ? 'noSeason' : null;
}

export function bandOf(rating: number | null, topMinRating = RANKED_TOP_BAND_MIN_RATING): Band {
  return rating !== null && rating >= topMinRating ? 'top' : 'field';
}

/** Whether a build takes the place of the one kept so far. Match ids decide between equal times. */
export function isNewer(build: PlayedBuild, kept: PlayedBuild): boolean {
  return build.playedMs === kept.playedMs ? build.matchId > kept.matchId : build.playedMs > kept.playedMs;
}

/** Keeps each player's newest build of each unit in each season, even if a later check refuses that build. */
function rankedBuildRows(
  matches: readonly WireMatch[],
  { topMinRating }: RankedContext,
): { seasons: Map<string, SeasonRows>; report: RankedFoldReport } {
  const report = emptyReport();
  const players = new Set<string>();
  const seasons = new Map<string, SeasonRows>();
  for (const match of matches) {
    report.matches++;
    const exclusion = exclusionOf(match);
    if (exclusion) {
      report.excluded[exclusion] = (report.excluded[exclusion] ?? 0) + 1;
      continue;
    }
    report.used++;
    const { matchId, playedAt } = match;
    const playedMs = Date.parse(playedAt);
    const season = seasons.getOrInsertComputed(match.seasonKey!, () => ({
      rows: new Map(),
      newestPlayedAt: playedAt,
    }));
    if (playedMs > Date.parse(season.newestPlayedAt)) season.newestPlayedAt = playedAt;
    for (const team of TEAMS) {
      const side = match.teams![team];
      const units = side.units.filter(({ fielded }) => fielded);
      const band = bandOf(side.rating ?? side.ratingCandidate, topMinRating);
      const mates = units.map(toBuildUnit);
      report.fieldedUnits += units.length;
      for (const [index, unit] of units.entries()) {
        const player = playerKeyOf(side, unit);
        players.add(player);
        const rowKey = `${player}|${unit.templateId}`;
        const build = { playedMs, matchId, band, unit: mates[index]!, mates };
        const kept = season.rows.get(rowKey);
        if (!kept || isNewer(build, kept)) season.rows.set(rowKey, build);
      }
    }
  }
  report.players = players.size;
  for (const { rows } of seasons.values()) report.rows += rows.size;
  return { seasons, report };
}

function emptyReport(): RankedFoldReport {
  const { dropped, invariants } = noFindings();
  return {
    matches: 0,
    used: 0,
    excluded: {},
    fieldedUnits: 0,
    rows: 0,
    players: 0,
    unknownSeasons: [],
    dropped,
    invariants: { ...invariants, fuse: false },
  };
}

export function computeRankedBuilds(
  matches: readonly WireMatch[],
  context: RankedContext = {},
): { docs: ChampionBuildCard[]; skipped: SkipRecord[]; report: RankedFoldReport } {
  const { seasonOrder = [], itemToSet = {}, itemInfo = null } = context;
  const { seasons, report } = rankedBuildRows(matches, context);
  const cells: SeasonCell[] = [];
  for (const [seasonKey, { rows, newestPlayedAt }] of seasons) {
    const place = seasonOrder.indexOf(seasonKey);
    if (rows.size === 0) continue;
    if (place < 0) {
      report.unknownSeasons.push(seasonKey);
      continue;
    }
    const season = new SeasonTally(place, { itemToSet, itemInfo });
    season.add([...rows.values()]);
    addFindings(report, season.findings);
    cells.push(...season.cells(seasonKey, newestPlayedAt));
  }
  const { total, hard } = report.invariants;
  report.invariants.fuse = blowsFuse(hard, total);
  return { ...computeCharacterBuilds(cells, context), report };
}
