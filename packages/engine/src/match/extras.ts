// Reads from a battle's start and end the facts that the match's record document does not keep.
import {
  at,
  type Decoded,
  elementType,
  enumName,
  orderedValues,
  PID_BATTLE_END_NOT,
  PID_PVP_START_BATTLE_NOT,
  type ProtocolSchema,
  pyEq,
  pyIsInt,
} from '@orvane/capture';
import { enumOf, listOf, typedValues, valueAt } from '../decoded-values.ts';
import type {
  BreakSkillValue,
  EndDigest,
  EndReason,
  Integer,
  MatchExtras,
  RankHistoryEntry,
  SelfAttribution,
  SideDigest,
  StartDigest,
  UnnamedEnumValue,
} from '../types.ts';
import { battleEndPositions, draftSnapshot, profileFromPlayerInfo } from './readers.ts';

/**
 * The reasons that `digestEnd` passes on by name. With any other name `reason` becomes null, but
 * `reasonValue` still holds the number.
 */
const END_REASONS: readonly EndReason[] = ['Normal', 'SessionRelease', 'GiveUpBattle'];

/**
 * The input of `assembleExtras`. `start` and `end` may each be null on their own, so a match of
 * which only one end was read still gives a record with nulls for the other.
 */
interface ExtrasFacts {
  start: StartDigest | null;
  selfUid: Integer | null;
  /** Missing until the record is built. Until then, `selfUid` can only come from the player's verify request. */
  selfAttribution?: SelfAttribution | null;
  end: EndDigest | null;
  giveUpAckSeen: boolean;
  rankHistory: RankHistoryEntry[] | null;
}

/** The number of an enum value; null for any other value. */
function rawEnum(value: Decoded): number | null {
  return enumOf(value)?.value ?? null;
}

/** An integer from 0 to 2147483647; null for anything else. */
function natural(value: Decoded): number | null {
  // `Number` turns a bigint into a plain number without loss, since the range lies far below 2^53.
  return pyIsInt(value) && value >= 0 && value <= 2147483647 ? Number(value) : null;
}

// ---- The battle start. ----

export function digestStart(startObj: Decoded, schema: ProtocolSchema): StartDigest {
  // The draft is at f0.f3 of the packet and the battle at f0.f4, with the two sides at positions 5
  // and 6 of the battle. What the draft tells is gathered by team name first, so that `digestSide`
  // can look it up for its own team.
  const draft = valueAt(startObj, schema, [0, 3]);
  const battle = orderedValues(valueAt(startObj, schema, [0, 4]), schema);
  const matchId = at(battle, 0);
  const starLinks = starLinkLevels(draft, schema);
  const draftSkills = draftBreakSkills(draft, schema);
  const [sideA, sideB] = [at(battle, 5), at(battle, 6)];
  // A side with fewer than three values is dropped from `sides`, which can therefore have one
  // entry or none. `sideTeams` is read from both records regardless, and stays tied to their
  // positions.
  return {
    matchId: pyIsInt(matchId) ? String(matchId) : null,
    sides: [sideA, sideB]
      .filter((side) => orderedValues(side, schema).length >= 3)
      .map((side) => digestSide(side, starLinks, draftSkills, schema)),
    battleType: rawEnum(at(battle, 2)),
    sideTeams: {
      Ateam: rawEnum(valueAt(sideA, schema, [0])),
      Bteam: rawEnum(valueAt(sideB, schema, [0])),
    },
    unnamed: unnamedEnumValues(PID_PVP_START_BATTLE_NOT, startObj, schema),
  };
}

/**
 * Joins a side's battle record with what the draft says of the same team. The team name is the
 * only link between them, so a side whose team has no entry in the draft's maps gets null from
 * both.
 */
function digestSide(
  side: Decoded,
  starLinks: ReadonlyMap<string, number | null>,
  draftSkills: ReadonlyMap<string, BreakSkillValue | null>,
  schema: ProtocolSchema,
): SideDigest {
  const values = orderedValues(side, schema);
  const team = enumName(at(values, 0));
  const info = at(values, 1);
  const uid = profileFromPlayerInfo(info, schema)?.uid ?? null;
  const ofSide = sideBreakSkill(at(values, 10), schema);
  const ofDraft = draftSkills.get(team ?? '') ?? null;
  // Two skills differ only if both could be read. The template is not compared, because the
  // draft's copy has none. If the battle side has skill 12 at level 3 and the draft has 12 at
  // level 2, level 3 is kept and the draft's value goes into `breakSkillDraftDiffers`.
  const differ =
    ofSide !== null &&
    ofDraft !== null &&
    (ofSide.skillId !== ofDraft.skillId || ofSide.level !== ofDraft.level);
  const candidates: Record<string, Integer> = {};
  collectIntegers(info, '', candidates, schema);
  return {
    team,
    uid: pyIsInt(uid) ? uid : null,
    starLinkLevel: starLinks.get(team ?? '') ?? null,
    breakSkill: ofSide ?? ofDraft,
    breakSkillDraftDiffers: differ ? ofDraft : null,
    candidates,
  };
}

/**
 * An unreadable skill or level is checked first, so skill 0 counts as no choice only if its level
 * could be read too. Skill 0 with level 5 becomes 0 and 0. Skill 12, level 3 and template 0 give a
 * null `templateId`, since `||` also replaces 0.
 */
function breakSkill(skill: Decoded, skillLevel: Decoded, template: Decoded): BreakSkillValue | null {
  const skillId = natural(skill);
  const level = natural(skillLevel);
  if (skillId === null || level === null) return null;
  // The game writes 0 if the player chose no Break Skill. Null means that the values could not be read.
  if (skillId === 0) return { skillId: 0, level: 0, templateId: null };
  return { skillId, level, templateId: natural(template) || null };
}

/**
 * The template is at position 0, the skill at 3 and the level at 4, so a record needs at least
 * five values.
 */
function sideBreakSkill(record: Decoded, schema: ProtocolSchema): BreakSkillValue | null {
  const values = orderedValues(record, schema);
  return values.length > 4 ? breakSkill(at(values, 3), at(values, 4), at(values, 0)) : null;
}

/**
 * The Break Skills that the draft names, by team; `draftSnapshot` leaves them out. If a team has several participants,
 * the first one counts.
 */
function draftBreakSkills(draft: Decoded, schema: ProtocolSchema): Map<string, BreakSkillValue | null> {
  const skills = new Map<string, BreakSkillValue | null>();
  for (const participant of listOf(valueAt(draft, schema, [6]))) {
    const values = orderedValues(participant, schema);
    const team = enumName(at(values, 0));
    // `has` is used, not the stored value, because a first participant with an unreadable skill
    // stores null and must still keep later ones of its team out.
    if (team === null || skills.has(team)) continue;
    const pair = orderedValues(at(values, 7), schema);
    skills.set(team, pair.length < 2 ? null : breakSkill(at(pair, 0), at(pair, 1), null));
  }
  return skills;
}

/** Each team's Star Link level: the one level that all its draft candidates share. */
function starLinkLevels(draft: Decoded, schema: ProtocolSchema): Map<string, number | null> {
  const levels = new Map<string, number | null>();
  // An unreadable draft gives no participants, and so an empty map. If a team comes twice here,
  // the later participant replaces the earlier, unlike in `draftBreakSkills`.
  for (const participant of readableDraft(draft, schema)?.participants ?? []) {
    if (participant.team === null) continue;
    // The level is `f1` of a candidate. Candidates without one are left out and do not count as
    // disagreement.
    const shown = [...participant.f3, ...participant.f4]
      .map((candidate) => candidate.f1 ?? null)
      .filter((level) => level !== null);
    // Levels 5, 5 and a missing one give 5. Levels 5 and 6 give null, and so does a team that
    // shows no level at all, because its set is empty.
    levels.set(participant.team, new Set(shown).size === 1 ? shown[0]! : null);
  }
  return levels;
}

/** The draft, or null if it has an unknown shape, which the match record reports as an issue. */
function readableDraft(draft: Decoded, schema: ProtocolSchema) {
  try {
    return draftSnapshot(draft, schema);
  } catch {
    return null;
  }
}

/**
 * This is compared with the whole path from the player's information down, so an `f0.f1` inside a
 * deeper object is still gathered.
 */
const UID_PATH = 'f0.f1';

/** Gathers the integers of a player's information by their path, without the uid. */
function collectIntegers(
  object: Decoded,
  prefix: string,
  found: Record<string, Integer>,
  schema: ProtocolSchema,
): void {
  // The index counts skipped fields too, so a path names the real position of a field. The third
  // field of the object at f2 is stored as `f2.f2`, and the first item of a list at f4 as `f4[0]`.
  typedValues(object, schema).forEach(([value, { type, kind }], index) => {
    const path = `${prefix}f${index}`;
    if (kind === 'enum' || path === UID_PATH || value === null) return;
    switch (type) {
      case 'int':
      case 'short':
      case 'ushort':
      case 'byte':
      case 'sbyte':
      case 'long':
        // Larger integers are ids and times.
        if (pyIsInt(value) && value >= -2147483648 && value <= 2147483647) found[path] = Number(value);
        break;
      case 'int[]':
      case 'List<int>':
      case 'HashSet<int>':
        if (!Array.isArray(value)) break;
        value.forEach((item, position) => {
          if (pyIsInt(item)) found[`${path}[${position}]`] = item;
        });
        break;
      default:
        collectIntegers(value, `${path}.`, found, schema);
    }
  });
}

/**
 * Relies on `digestSide`, which sets the draft's copy only when both skills were read and differ.
 * Null therefore means that there is nothing to report.
 */
export function breakSkillDisagreement(side: SideDigest): string | null {
  const { breakSkill: kept, breakSkillDraftDiffers: draft } = side;
  if (kept === null || draft === null) return null;
  return (
    `PVP_START_BATTLE_NOT (1609) names Break Skill ${kept.skillId} level ${kept.level} for ${side.team ?? 'a side'} ` +
    `in its battle side (f10) but ${draft.skillId} level ${draft.level} in its draft copy (f7); the battle side's is kept`
  );
}

// ---- The battle end. ----

export function digestEnd(endObj: Decoded, schema: ProtocolSchema): EndDigest {
  // The positions come from the schema and not from fixed numbers. A position is null if the
  // schema has no such member, and the value read through `stateAt` is then null as well.
  const positions = battleEndPositions(schema);
  const stateAt = (position: number | null) =>
    position === null ? null : valueAt(endObj, schema, [1, position]);
  const reason = enumOf(stateAt(positions.reason));
  return {
    reason: END_REASONS.find((name) => name === reason?.name) ?? null,
    reasonValue: reason?.value ?? null,
    winnerValue: rawEnum(stateAt(positions.winner)),
    unnamed: unnamedEnumValues(PID_BATTLE_END_NOT, endObj, schema),
  };
}

// ---- Enum values without a name. ----

type EnumRole = NonNullable<UnnamedEnumValue['role']>;

/**
 * The keys must be spelled exactly as `walk` spells its paths. `f0.f4.f2` is the battle type that
 * `digestStart` reads, so the two have to change together. A winner at position 1 of the battle's
 * end state gives `f1.f1`.
 */
function enumRoles(packetId: number, schema: ProtocolSchema): Map<string, EnumRole> {
  const roles = new Map<string, EnumRole>();
  if (packetId === PID_PVP_START_BATTLE_NOT) roles.set('f0.f4.f2', 'battleType');
  if (packetId === PID_BATTLE_END_NOT) {
    const { winner, reason } = battleEndPositions(schema);
    if (winner !== null) roles.set(`f1.f${winner}`, 'winner');
    if (reason !== null) roles.set(`f1.f${reason}`, 'battleEndReason');
  }
  return roles;
}

/** Each entry is stored with the match, and no change of the protocol causes nearly as many. */
const MAX_UNNAMED = 1000;

/** Every enum value of a decoded packet that has no name in the schema, in the order in which they are found. */
export function unnamedEnumValues(
  packetId: number,
  packet: Decoded,
  schema: ProtocolSchema,
): UnnamedEnumValue[] {
  const roles = enumRoles(packetId, schema);
  const found = new Map<string, UnnamedEnumValue>();

  // `type` is the declared enum type of the field that holds the value. It is passed on unchanged
  // to the items of a list, since an item has no declaration of its own.
  const walk = (value: Decoded, path: string, type: string): void => {
    if (typeof value !== 'object' || value === null) return;
    if (Array.isArray(value)) {
      // All items of a list share one path. The number 9 without a name in two items becomes one
      // entry with a count of 2.
      const itemPath = `${path}[]`;
      for (const item of value) walk(item, itemPath, type);
      return;
    }
    const fields = typedValues(value, schema);
    if (fields.length > 0) {
      const prefix = path === '' ? 'f' : `${path}.f`;
      fields.forEach(([item, { type, kind }], index) => {
        walk(item, prefix + index, kind === 'enum' ? type : '');
      });
      return;
    }
    // Only an object without fields gets here, which is how enum values are told from records.
    const member = enumOf(value);
    if (member === null || member.name !== null) return;
    const key = `${path} ${member.value}`;
    const known = found.get(key);
    // Known entries are looked up before the limit is checked. Once the limit is reached, their
    // counts still grow and only new entries are dropped.
    if (known !== undefined) {
      known.count += 1;
      return;
    }
    if (found.size >= MAX_UNNAMED) return;
    const role = roles.get(path);
    const entry = { packetId, field: path, enumType: elementType(type), value: member.value, count: 1 };
    found.set(key, role === undefined ? entry : { ...entry, role });
  };

  walk(packet, '', '');
  return [...found.values()];
}

// ---- All facts together. ----

export function assembleExtras(facts: ExtrasFacts): MatchExtras {
  const { start, end, selfUid } = facts;
  const sides = start?.sides ?? [];
  // Without the null check, a null `selfUid` could match a side whose own uid is null.
  const self = selfUid === null ? undefined : sides.find((side) => pyEq(side.uid, selfUid));
  // The opponent is known only if the player is. Otherwise both sides' figures stay empty, while
  // `breakSkillsByTeam` is still filled, as it goes by team name.
  const opponent = self && sides.find((side) => side !== self);
  const teamSkill = (team: string) => sides.find((side) => side.team === team)?.breakSkill ?? null;
  // An acknowledged surrender makes `surrendered` true even without a battle end. With no
  // acknowledgement it is false if the end was read, and null if it was not.
  return {
    battleEndReason: end?.reason ?? null,
    giveUpAckSeen: facts.giveUpAckSeen,
    surrendered: facts.giveUpAckSeen || (end === null ? null : false),
    starLinkLevels: { self: self?.starLinkLevel ?? null, opponent: opponent?.starLinkLevel ?? null },
    breakSkills: { self: self?.breakSkill ?? null, opponent: opponent?.breakSkill ?? null },
    breakSkillsByTeam: { Ateam: teamSkill('Ateam'), Bteam: teamSkill('Bteam') },
    playerInfoCandidates: { self: self?.candidates ?? {}, opponent: opponent?.candidates ?? {} },
    rankHistory: facts.rankHistory,
    selfAttribution: self === undefined ? null : (facts.selfAttribution ?? 'verify'),
    enumValues: {
      battleType: start?.battleType ?? null,
      sideTeams: start?.sideTeams ?? { Ateam: null, Bteam: null },
      winner: end?.winnerValue ?? null,
      battleEndReason: end?.reasonValue ?? null,
    },
    unnamedEnumValues: [...(start?.unnamed ?? []), ...(end?.unnamed ?? [])],
  };
}
