// Takes ranked matches to build cards: one row for each player's newest build of a unit in a season, folded by season.
import { canonicalText, sha256Hex } from '@orvane/base';
import type { StatRef } from '@orvane/store/types';
import { JOURNEY_CAPTURE_KEYS, type RowContext } from './band-block.ts';
import { computeCharacterBuilds } from './cards.ts';
import { CellTally } from './cells.ts';
import { addUp, textAsc } from './counts.ts';
import type {
  Band,
  BoardTeam,
  BuildStat,
  BuildUnit,
  ChampionBuildCard,
  SeasonCellDoc,
  SetContext,
  SkillSlot,
  SkipRecord,
  WireMatch,
  WireSide,
  WireUnit,
} from './types.ts';
import {
  blowsFuse,
  checkInvariants,
  type DroppedCounts,
  filterBuildRows,
  type ViolationKind,
} from './usable-builds.ts';

export const RANKED_MODE = 'gauntlet-ranked';
export const TEAMS = ['Ateam', 'Bteam'] as const;
/** The lowest rating of the top band. */
export const RANKED_TOP_BAND_MIN_RATING = 3200;
/** Ranked play has no boss: every cell stands under this one. */
const RANKED_CELL_ID = 0;
/** Season ids are counted from here in the order of the seasons. */
const RANKED_SEASON_ID_BASE = 2000;

/** By position in a unit's skill levels. */
const SKILL_SLOTS: readonly (readonly [number, SkillSlot])[] = [
  [1, 'attack'],
  [2, 'special'],
  [3, 'hyper'],
  [4, 'uniquePassive'],
];

const NST_STAT_NAMES: ReadonlyMap<number, string> = new Map([
  [0, 'hp'],
  [1, 'spd'],
  [2, 'atk'],
  [3, 'def'],
  [4, 'critRate'],
  [5, 'critDmg'],
  [6, 'effHit'],
  [7, 'effResist'],
  [12, 'nvRateHp'],
  [13, 'nvRateSpd'],
  [14, 'nvRateAtk'],
  [15, 'nvRateDef'],
]);

type Exclusion = 'notRanked' | 'disputed' | 'unplaced' | 'noSeason';

/** What the checks found in rows, and how many they dropped. */
export interface RowFindings {
  dropped: DroppedCounts;
  invariants: {
    total: number;
    violating: number;
    /** Rows with more wrong than a number of substats. */
    hard: number;
    byKind: Partial<Record<ViolationKind, number>>;
  };
}

/** What was counted, excluded and dropped on the way. */
export interface RankedFoldReport extends RowFindings {
  matches: number;
  used: number;
  excluded: Partial<Record<Exclusion, number>>;
  fieldedUnits: number;
  rows: number;
  players: number;
  /** Seasons with rows that have no place in the order of the seasons. */
  unknownSeasons: string[];
  invariants: RowFindings['invariants'] & { fuse: boolean };
}

/** One kept build, with the units of its whole side. */
interface BuildRow {
  band: Band;
  unit: BuildUnit;
  mates: readonly Pick<BuildUnit, 'gameId'>[];
}

interface SeasonRows {
  rows: BuildRow[];
  newestPlayedAt: string | null;
}

interface RankedContext extends SetContext {
  topMinRating: number;
  /** Oldest first. */
  seasonOrder: readonly string[];
  liveSeasonKey: string;
}

/** The newest build so far of one player's unit in one season. */
interface KeptBuild {
  playedMs: number;
  matchId: string;
  band: Band;
  units: readonly WireUnit[];
  index: number;
}

export function canonicalJson(value: unknown): string {
  return canonicalText(value, (part) => {
    const what = typeof part === 'number' ? 'non-finite numbers' : `${typeof part} values`;
    throw new TypeError(`${what} cannot be canonicalised`);
  });
}

function statName(id: number): string {
  return NST_STAT_NAMES.get(id) ?? `nst${id}`;
}

function signed({ statId, valueRaw }: StatRef): BuildStat {
  return { stat: statId === null ? null : statName(statId), value: valueRaw };
}

export function toBuildUnit(unit: WireUnit): BuildUnit {
  const { journey } = unit;
  const skillLevels: BuildUnit['skillLevels'] = {};
  for (const [position, slot] of SKILL_SLOTS) {
    const level = unit.skillLevels[position];
    if (level != null) skillLevels[slot] = level;
  }
  return {
    gameId: unit.templateId,
    level: unit.level,
    stars: unit.limitBreak,
    sigil: unit.sigil,
    skillLevels,
    ...(journey && { journeyStats: journeyStatsOf(journey) }),
    potens: unit.potentials.map(({ id, level }) => ({ potenId: id, level })),
    equipment: unit.equipment.map(({ templateId, level, mainStat, substats }) => ({
      equipId: templateId,
      enhance: level,
      mainStat: mainStat && signed(mainStat),
      subStats: substats.map(signed),
    })),
  };
}

function journeyStatsOf(journey: NonNullable<WireUnit['journey']>): NonNullable<BuildUnit['journeyStats']> {
  const stats: BuildUnit['journeyStats'] = {};
  for (const [rowKey, documentKey] of JOURNEY_CAPTURE_KEYS) {
    const points = journey[documentKey];
    if (points !== undefined) stats[rowKey] = points;
  }
  return stats;
}

/** A side without a known player is told from others by the unit's gear and potentials. */
function playerKeyOf({ uid }: Pick<WireSide, 'uid'>, { equipment, potentials }: WireUnit): string {
  return uid ? `u:${uid}` : `b:${sha256Hex(canonicalJson({ equipment, potentials }))}`;
}

function exclusionOf(match: WireMatch): Exclusion | null {
  if (match.mode !== RANKED_MODE) return 'notRanked';
  if (match.disputed) return 'disputed';
  if (!match.teams) return 'unplaced';
  return match.seasonKey === null ? 'noSeason' : null;
}

export function bandOf(rating: number | null, topMinRating: number): Band {
  return rating !== null && rating >= topMinRating ? 'top' : 'field';
}

/** Whether a build takes the place of the one kept so far. Match ids decide between equal times. */
export function isNewer(
  build: { playedMs: number; matchId: string },
  kept: { playedMs: number; matchId: string },
): boolean {
  return build.playedMs === kept.playedMs ? build.matchId > kept.matchId : build.playedMs > kept.playedMs;
}

/** Keeps each player's newest build of each unit, by season. It is chosen before any check. */
function rankedBuildRows(
  matches: readonly WireMatch[],
  topMinRating: number,
): { seasons: Map<string, SeasonRows>; report: RankedFoldReport } {
  const report = emptyReport();
  const players = new Set<string>();
  const seasons = new Map<string, { kept: Map<string, KeptBuild>; newestMs: number }>();
  for (const match of matches) {
    report.matches++;
    const exclusion = exclusionOf(match);
    if (exclusion) {
      report.excluded[exclusion] = (report.excluded[exclusion] ?? 0) + 1;
      continue;
    }
    report.used++;
    const playedMs = Date.parse(match.playedAt);
    const season = seasons.getOrInsertComputed(match.seasonKey!, () => ({
      kept: new Map(),
      newestMs: -Infinity,
    }));
    if (playedMs > season.newestMs) season.newestMs = playedMs;
    for (const team of TEAMS) {
      const side = match.teams![team];
      const units = side.units.filter(({ fielded }) => fielded);
      const band = bandOf(side.rating ?? side.ratingCandidate, topMinRating);
      report.fieldedUnits += units.length;
      for (const [index, unit] of units.entries()) {
        const player = playerKeyOf(side, unit);
        players.add(player);
        const rowKey = `${player}|${unit.templateId}`;
        const build = { playedMs, matchId: match.matchId, band, units, index };
        const kept = season.kept.get(rowKey);
        if (!kept || isNewer(build, kept)) season.kept.set(rowKey, build);
      }
    }
  }
  report.players = players.size;
  const rowsBySeason = new Map<string, SeasonRows>();
  for (const [seasonKey, { kept, newestMs }] of seasons) {
    const rows = rowsOf(kept);
    report.rows += rows.length;
    const newestPlayedAt = Number.isFinite(newestMs) ? new Date(newestMs).toISOString() : null;
    rowsBySeason.set(seasonKey, { rows, newestPlayedAt });
  }
  return { seasons: rowsBySeason, report };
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

/** In an order that says nothing about the players. */
function rowsOf(kept: ReadonlyMap<string, KeptBuild>): BuildRow[] {
  // The units of one side are often all kept; they share their teammates.
  const sides = new Map<readonly WireUnit[], BuildUnit[]>();
  return [...kept]
    .map(([rowKey, build]) => ({ digest: sha256Hex(rowKey), build }))
    .sort((a, b) => textAsc(a.digest, b.digest))
    .map(({ build: { band, units, index } }) => {
      const mates = sides.getOrInsertComputed(units, () => units.map(toBuildUnit));
      return { band, unit: mates[index]!, mates };
    });
}

export function computeRankedBuilds(
  matches: readonly WireMatch[],
  context: RankedContext,
): { docs: ChampionBuildCard[]; skipped: SkipRecord[]; report: RankedFoldReport } {
  const { seasons, report } = rankedBuildRows(matches, context.topMinRating);
  const cells: SeasonCellDoc[] = [];
  for (const [seasonKey, { rows, newestPlayedAt }] of seasons) {
    const place = context.seasonOrder.indexOf(seasonKey);
    if (rows.length === 0) continue;
    if (place < 0) {
      report.unknownSeasons.push(seasonKey);
      continue;
    }
    const season = new SeasonTally(place, { ...context, isBrief: false });
    season.add(rows);
    addFindings(report, season.findings);
    cells.push(...season.cells(seasonKey, newestPlayedAt));
  }
  const { total, hard } = report.invariants;
  report.invariants.fuse = blowsFuse(hard, total);
  return { ...computeCharacterBuilds(cells, context), report };
}

export function noFindings(): RowFindings {
  return {
    dropped: { pieces: 0, board: 0, filler: 0, invariant: 0 },
    invariants: { total: 0, violating: 0, hard: 0, byKind: {} },
  };
}

export function addFindings(sum: RowFindings, { dropped, invariants }: RowFindings): void {
  addUp(sum.dropped, dropped);
  sum.invariants.total += invariants.total;
  sum.invariants.violating += invariants.violating;
  sum.invariants.hard += invariants.hard;
  addUp(sum.invariants.byKind, invariants.byKind);
}

/** Checks and counts one season's rows, each as a team of its own with one unit that can count. */
export class SeasonTally {
  readonly findings = noFindings();
  readonly #seasonId: number;
  readonly #tally: CellTally;

  /** The place is the season's in the order of the seasons. */
  constructor(place: number, context: Omit<RowContext, 'seasonId'>) {
    this.#seasonId = RANKED_SEASON_ID_BASE + place;
    this.#tally = new CellTally({ ...context, seasonId: this.#seasonId, view: 'overall' });
  }

  add(rows: readonly BuildRow[]): void {
    const teams = rows.map(
      ({ band, unit }, index): BoardTeam => ({
        raidGroupId: RANKED_CELL_ID,
        bossRank: index + 1,
        band,
        starChallenge: null,
        characters: [unit],
      }),
    );
    const { invariants, dropped } = this.findings;
    const found = checkInvariants(teams);
    const hard = found.violations.filter(({ kind }) => kind !== 'substat-count');
    invariants.total += found.total;
    invariants.violating += found.violating;
    invariants.hard += new Set(hard.map(({ bossRank }) => bossRank)).size;
    addUp(invariants.byKind, found.byKind);
    const filtered = filterBuildRows(teams, found);
    addUp(dropped, filtered.dropped);
    for (const [index, team] of filtered.teams.entries()) {
      // Compositions and teammates come from the whole side.
      this.#tally.add({ ...team, characters: rows[index]!.mates });
    }
  }

  cells(seasonKey: string, sourceCapturedAt: string | null): SeasonCellDoc[] {
    return this.#tally.docs().map((doc) => {
      return { ...doc, seasonKey, seasonId: this.#seasonId, sourceCapturedAt };
    });
  }
}
