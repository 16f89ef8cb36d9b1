// A match as it is shared: builds, bans and the result, with no name and nothing that tells who the opponent is.
import type {
  GearLine,
  JourneyKey,
  MatchDetail,
  SideDetail,
  StatLine,
  StoredUnitDetail,
  TeamName,
  UnitSummary,
} from '@orvane/store/types';
import { opponentRatingBand } from './rating-bands.ts';
import { ShareError } from './share-error.ts';

export const CONTRIBUTION_SCHEMA_VERSION = 1;

type SideName = 'self' | 'opponent';

export interface RankedMatchContribution {
  schemaVersion: typeof CONTRIBUTION_SCHEMA_VERSION;
  matchId: string;
  /** To the minute. */
  playedAt: string;
  /** Always null so far, like `starLinkLevel`. */
  seasonKey: string | null;
  clientBuild: string | null;
  schemaVersionDecoded: string;
  result: { winnerTeam: TeamName | null; selfTeam: TeamName | null; surrendered: boolean | null };
  players: [SharedPlayer, SharedPlayer];
  rosters: [SharedRoster, SharedRoster];
  bans: { preBan: SidePair; draftBan: SidePair };
  firstPick: SideName | null;
  rotation: MatchDetail['rotation'];
  holds: string[];
}

interface SharedPlayer {
  side: SideName;
  uid: string | null;
  rating: number | null;
  starLinkLevel: number | null;
}

interface SharedRoster {
  side: SideName;
  units: SharedUnit[];
}

interface SharedUnit {
  templateId: number;
  fielded: boolean;
  bannedInDraft: boolean;
  level: number | null;
  limitBreak: number;
  sigil: number;
  resonance: number | null;
  favor: number | null;
  skillLevels: number[];
  journey: Partial<Record<JourneyKey, number>> | null;
  /** Whole numbers. Fractions are cut off. */
  statVector: number[] | null;
  potentials: { id: number; level: number }[];
  equipment: SharedGear[];
}

interface SharedGear {
  templateId: number;
  level: number;
  mainStat: SharedStat | null;
  substats: SharedStat[];
  setId: number | null;
}

interface SharedStat {
  statId: number;
  /** As the game sends it. */
  valueRaw: number;
}

/** The template that each side banned. */
type SidePair = Record<SideName, number | null>;

interface ContributionContext {
  selfRating: number | null;
  clientBuild: string | null;
}

const STAT_VECTOR_LENGTH = 93;
export const HOLD_SELF_TEAM_INFERRED = 'self_team_inferred';
export const HOLD_STAT_VECTOR_LENGTH = 'stat_vector_length_unexpected';

const JOURNEY_STATS = ['strength', 'vitality', 'endurance', 'focus', 'protection'] as const;
const UID = /^[1-9][0-9]{0,19}$/;
const MINUTE_MS = 60_000;

// ---- The record. ----

/** Checks nothing. The record may even hold null where its type allows none: see `unknownUnitFields`. */
export function contributionFromDetail(
  detail: MatchDetail,
  { selfRating, clientBuild }: ContributionContext,
): RankedMatchContribution {
  const start = Date.parse(detail.playedAt ?? '');
  if (Number.isNaN(start)) throw new ShareError(`Match ${detail.matchId} has no start time`);
  const { self, opponent } = detail.sides;
  const units = [...self.units, ...opponent.units];
  return {
    schemaVersion: CONTRIBUTION_SCHEMA_VERSION,
    matchId: detail.matchId,
    playedAt: minuteOf(start),
    seasonKey: null,
    clientBuild,
    schemaVersionDecoded: detail.capture.schemaVersion,
    result: {
      winnerTeam: detail.winnerTeam,
      selfTeam: detail.selfTeam,
      surrendered: detail.surrendered,
    },
    players: [
      { side: 'self', uid: uidOf(self.uid), rating: selfRating, starLinkLevel: null },
      redactedOpponent({
        side: 'opponent',
        uid: uidOf(opponent.uid),
        rating: detail.opponentRating,
        starLinkLevel: opponent.starLinkLevel,
      }),
    ],
    rosters: [sharedRoster('self', self), sharedRoster('opponent', opponent)],
    bans: {
      preBan: { self: self.preBanTemplateId, opponent: opponent.preBanTemplateId },
      // A ban takes a unit out of the other side's roster.
      draftBan: { self: bannedUnit(opponent), opponent: bannedUnit(self) },
    },
    firstPick: self.firstPick === null ? null : self.firstPick ? 'self' : 'opponent',
    rotation: {
      weekOf: detail.rotation.weekOf,
      entries: detail.rotation.entries?.map(({ gameId, level }) => ({ gameId, level })) ?? null,
    },
    holds: [
      ...detail.holds,
      ...(detail.selfAttribution === 'known-uid' ? [HOLD_SELF_TEAM_INFERRED] : []),
      ...(units.some(hasOddStatVector) ? [HOLD_STAT_VECTOR_LENGTH] : []),
    ],
  };
}

export function minuteOf(moment: number): string {
  const minute = new Date(Math.floor(moment / MINUTE_MS) * MINUTE_MS);
  return minute.toISOString().replace('.000Z', 'Z');
}

/** Null for a text that is no uid, so that the rest of the match can still be shared. */
function uidOf(uid: string | null): string | null {
  return uid !== null && UID.test(uid) ? uid : null;
}

/** The only place that hides who the opponent is. It is given everything that is known. */
function redactedOpponent(player: SharedPlayer): SharedPlayer {
  return { ...player, uid: null, rating: opponentRatingBand(player.rating), starLinkLevel: null };
}

function bannedUnit({ roster }: SideDetail): number | null {
  return roster.find(({ bannedInDraft }) => bannedInDraft)?.templateId ?? null;
}

function sharedRoster(side: SideName, detail: SideDetail): SharedRoster {
  return { side, units: [...detail.units.map(fieldedUnit), ...unfieldedUnits(detail).map(draftedUnit)] };
}

/** Units that were drafted but did not fight. */
function unfieldedUnits({ roster, units }: SideDetail): UnitSummary[] {
  const fielded = new Set(units.map(({ templateId }) => templateId));
  return roster.filter((unit) => !fielded.has(unit.templateId));
}

function draftedUnit(unit: UnitSummary): SharedUnit {
  return {
    templateId: unit.templateId,
    fielded: false,
    bannedInDraft: unit.bannedInDraft,
    level: null,
    limitBreak: unit.limitBreak!,
    sigil: unit.sigil!,
    resonance: null,
    favor: null,
    skillLevels: [],
    journey: null,
    statVector: null,
    potentials: [],
    equipment: [],
  };
}

function fieldedUnit(unit: StoredUnitDetail): SharedUnit {
  return {
    templateId: unit.templateId,
    fielded: true,
    bannedInDraft: unit.bannedInDraft,
    level: unit.levelObserved ? unit.level : null,
    limitBreak: unit.limitBreak!,
    sigil: unit.sigil!,
    resonance: unit.resonance,
    favor: unit.favor,
    skillLevels: unit.skillLevels as number[],
    journey: journeyOf(unit),
    statVector: hasOddStatVector(unit) ? null : wholeStats(unit),
    potentials: unit.potentials.map(({ potentialId, level }) => ({ id: potentialId!, level: level! })),
    equipment: unit.equipment.map(sharedGear),
  };
}

function journeyOf({ journey }: StoredUnitDetail): SharedUnit['journey'] {
  const known = JOURNEY_STATS.filter((stat) => Number.isInteger(journey[stat]));
  return known.length === 0 ? null : Object.fromEntries(known.map((stat) => [stat, journey[stat]]));
}

function wholeStats({ statVector }: StoredUnitDetail): number[] | null {
  if (statVector === null || statVector.includes(null)) return null;
  return (statVector as number[]).map(Math.trunc);
}

function hasOddStatVector(unit: StoredUnitDetail): boolean {
  const vector = wholeStats(unit);
  return vector !== null && vector.length !== STAT_VECTOR_LENGTH;
}

function sharedGear({ templateId, level, mainStat, substats, setId }: GearLine): SharedGear {
  return {
    templateId,
    level: level!,
    mainStat: mainStat && sharedStat(mainStat),
    substats: substats.map(sharedStat),
    setId,
  };
}

function sharedStat({ statId, valueRaw }: StatLine): SharedStat {
  return { statId: statId!, valueRaw: valueRaw! };
}

// ---- What this version cannot carry. ----

/** The places where a record holds null although its type allows none, because the stored unit lacks the value. */
export function unknownUnitFields({ rosters }: RankedMatchContribution): string[] {
  return rosters.flatMap(({ units }, side) =>
    units.flatMap((unit, index) => {
      // These fields may be null.
      const needed = { ...unit, level: 0, resonance: 0, favor: 0, journey: 0, statVector: 0 };
      return nullsIn(needed, `$.rosters[${side}].units[${index}]`);
    }),
  );
}

function nullsIn(part: object, at: string): string[] {
  return Object.entries(part).flatMap(([name, value]) => {
    const place = Array.isArray(part) ? `${at}[${name}]` : `${at}.${name}`;
    if (typeof value === 'object' && value !== null) return nullsIn(value, place);
    // Gear may lack a main stat and a set.
    const isUnknown = value === null && name !== 'mainStat' && name !== 'setId';
    return isUnknown ? [`${place}: unknown in the record, and v1 has no null for it`] : [];
  });
}
