// Checks the facts that a session match has besides its record, and plans what is stored of them. They come from
// packets, which anybody may forge: a single value that the tables refuse would keep out the whole match.
import { INT32_MIN, integer } from '@orvane/base';
import type { Numbered } from '@orvane/capture';
import type { EndReason, SelfAttribution, TeamName, UnnamedEnumValue } from '@orvane/engine';
import type { UnnamedSummaryValues } from '@orvane/shared';
import type { BreakSkill } from '../types.ts';
import { boolean, integerOf, isObject } from './document-values.ts';
import { gameIdText } from './ids.ts';

export interface ExtrasPlan {
  battleEndReason: EndReason | null;
  giveUpAckSeen: boolean | null;
  surrendered: boolean | null;
  starLinkLevels: { self: number | null; opponent: number | null };
  /**
   * The Break Skills by player, and below by team. A session may give only one of the two, for example when the
   * player's side is unknown.
   */
  breakSkills: { self: BreakSkill | null; opponent: BreakSkill | null };
  breakSkillsByTeam: Record<TeamName, BreakSkill | null>;
  rankHistory: { raw: Numbered; matchId: string | null; capturedAt: string }[];
  selfAttribution: SelfAttribution | null;
  enumValues: EnumValues;
  unnamedEnumValues: UnnamedEnumValue[];
}

interface EnumValues {
  battleType: number | null;
  sideTeams: Record<TeamName, number | null>;
  winner: number | null;
  battleEndReason: number | null;
}

const BATTLE_END_REASONS = ['Normal', 'SessionRelease', 'GiveUpBattle'] as const;

/**
 * Where each summary enum usually lies. By that, entries without a `role` are recognised: the engine finds the fields of
 * a battle's end by the names in their enums, and gives no role once the game has renamed them.
 */
const SUMMARY_ENUMS = {
  battleType: { packetId: 1609, field: 'f0.f4.f2' },
  winner: { packetId: 612, field: 'f1.f22' },
  battleEndReason: { packetId: 612, field: 'f1.f24' },
} as const;

export function extrasPlan(
  session: { extras?: unknown },
  decoded: unknown,
  fallbackCapturedAt: string,
): ExtrasPlan {
  // `Store.ingest` also takes matches from older engines, which had no `extras`.
  const extras = record(session.extras) ?? {
    battleEndReason: record(record(decoded)?.capture)?.battle_end_reason,
  };
  const battleEndReason = endReasonOrNull(extras.battleEndReason);
  const giveUpAckSeen = boolean(extras.giveUpAckSeen);
  const starLinkLevels = record(extras.starLinkLevels);
  const breakSkills = record(extras.breakSkills);
  const breakSkillsByTeam = record(extras.breakSkillsByTeam);
  const selfAttribution = extras.selfAttribution;
  return {
    battleEndReason,
    giveUpAckSeen,
    surrendered: boolean(extras.surrendered) ?? surrenderOf(giveUpAckSeen, battleEndReason),
    starLinkLevels: {
      self: positiveOrNull(starLinkLevels?.self),
      opponent: positiveOrNull(starLinkLevels?.opponent),
    },
    breakSkills: {
      self: breakSkillOrNull(breakSkills?.self),
      opponent: breakSkillOrNull(breakSkills?.opponent),
    },
    breakSkillsByTeam: {
      Ateam: breakSkillOrNull(breakSkillsByTeam?.Ateam),
      Bteam: breakSkillOrNull(breakSkillsByTeam?.Bteam),
    },
    rankHistory: rankHistoryOf(extras.rankHistory, fallbackCapturedAt),
    selfAttribution: selfAttribution === 'verify' || selfAttribution === 'known-uid' ? selfAttribution : null,
    enumValues: enumValuesOf(extras.enumValues),
    unnamedEnumValues: unnamedEnumValuesOf(extras.unnamedEnumValues),
  };
}

/**
 * Whether the match ended by surrender, for extras without `surrendered`: a session's always have it, but `Store.ingest`
 * takes incomplete ones too. Without the acknowledgement it did not, but this is only certain if the end was read.
 */
function surrenderOf(giveUpAckSeen: boolean | null, reason: EndReason | null): boolean | null {
  return giveUpAckSeen === false && reason === null ? null : giveUpAckSeen;
}

function rankHistoryOf(value: unknown, fallbackCapturedAt: string): ExtrasPlan['rankHistory'] {
  if (!Array.isArray(value)) return [];
  const entries: ExtrasPlan['rankHistory'] = [];
  for (const entry of value.map(record)) {
    if (entry?.raw === undefined) continue;
    entries.push({
      raw: entry.raw as Numbered,
      matchId: gameIdText(entry.matchId),
      // An empty time would be refused, and the match with it.
      capturedAt: textOrNull(entry.capturedAt) || fallbackCapturedAt,
    });
  }
  return entries;
}

/** For matches from older engines, which told none. */
const NO_ENUM_VALUES: EnumValues = {
  battleType: null,
  sideTeams: { Ateam: null, Bteam: null },
  winner: null,
  battleEndReason: null,
};

function enumValuesOf(value: unknown): EnumValues {
  const values = record(value);
  if (values === null) return NO_ENUM_VALUES;
  const sideTeams = record(values.sideTeams);
  return {
    battleType: enumValueOrNull(values.battleType),
    sideTeams: { Ateam: enumValueOrNull(sideTeams?.Ateam), Bteam: enumValueOrNull(sideTeams?.Bteam) },
    winner: enumValueOrNull(values.winner),
    battleEndReason: enumValueOrNull(values.battleEndReason),
  };
}

export function endReasonOrNull(value: unknown): EndReason | null {
  return BATTLE_END_REASONS.find((reason) => reason === value) ?? null;
}

function breakSkillOrNull(value: unknown): BreakSkill | null {
  const source = record(value);
  const skillId = integer(source?.skillId);
  const level = integer(source?.level);
  if (skillId === null || level === null) return null;
  return { skillId, level: skillId === 0 ? 0 : level };
}

/** The valid entries of a list of unnamed enum values, from a session or from the stored column. */
export function unnamedEnumValuesOf(value: unknown): UnnamedEnumValue[] {
  if (!Array.isArray(value)) return [];
  const kept: UnnamedEnumValue[] = [];
  for (const entry of value.map(record)) {
    const packetId = integer(entry?.packetId);
    const field = textOrNull(entry?.field);
    const enumType = textOrNull(entry?.enumType);
    const number = enumValueOrNull(entry?.value);
    const count = positiveOrNull(entry?.count);
    if (packetId === null || field === null || enumType === null || number === null || count === null)
      continue;
    const role = entry?.role;
    kept.push({ packetId, field, enumType, value: number, count, ...(isSummaryEnum(role) && { role }) });
  }
  return kept;
}

function isSummaryEnum(role: unknown): role is keyof typeof SUMMARY_ENUMS {
  return typeof role === 'string' && Object.hasOwn(SUMMARY_ENUMS, role);
}

/** The value of each summary enum that the schema did not name. */
export function unnamedSummaryValues(list: readonly UnnamedEnumValue[]): UnnamedSummaryValues {
  const unnamed = (role: keyof typeof SUMMARY_ENUMS) => {
    const { packetId, field } = SUMMARY_ENUMS[role];
    const found = list.find((entry) =>
      entry.role ? entry.role === role : entry.packetId === packetId && entry.field === field,
    );
    return found?.value ?? null;
  };
  return {
    battleType: unnamed('battleType'),
    winner: unnamed('winner'),
    battleEndReason: unnamed('battleEndReason'),
  };
}

function record(value: unknown): Record<string, unknown> | null {
  return isObject(value) ? value : null;
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

function positiveOrNull(value: unknown): number | null {
  const whole = integerOf(value);
  return whole !== null && whole > 0 ? whole : null;
}

/** Enum values are always decoded as numbers, so a bigint cannot be one. */
function enumValueOrNull(value: unknown): number | null {
  return typeof value === 'number' ? integer(value, INT32_MIN) : null;
}
