// Works out the rows of a match's two sides from its document. This comes before the match's own row is written,
// because that row lists what the sides leave out.
import type { Numbered } from '@orvane/capture';
import {
  type DecodedMatch,
  type DraftParticipant,
  type GearRecord,
  type SideRecord,
  type StatRecord,
  TEAMS,
  type TeamName,
  type UnitRecord,
} from '@orvane/engine';
import type { BreakSkill } from '../../types.ts';
import { boolean, integerOf, member, textOf } from '../document-values.ts';
import type { ExtrasPlan } from '../extras.ts';
import { idOf } from '../ids.ts';
import { ARCHIVE_KEYS } from '../stored-record.ts';

export interface SidePlan {
  team: TeamName;
  /** The game's number for the team. */
  teamValue: number | null;
  uid: bigint | null;
  displayName: string | null;
  guild: string | null;
  region: string | null;
  units: UnitPlan[];
  /** The level that all of the player's draft candidates share: the Star Link level. Unplaced matches have it too. */
  playerLevel: number | null;
  /** The Star Link level that the session reported, which skips candidates without a level; else `playerLevel`. */
  starLinkLevel: number | null;
  breakSkill: BreakSkill | null;
  /**
   * The opponent's rating; null for the player's own side. Nothing reads this column: the match's own row has the
   * rating too.
   */
  ratingCandidate: number | null;
  firstPick: boolean | null;
  /** Null when no ban or several were seen: nothing tells which one counted. `draftBanSlot` is null then, too. */
  preBan: number | null;
  /**
   * The place of the unit that this side banned from the other side's draft. Only the collecting player's ban is seen.
   */
  draftBanSlot: number | null;
}

/** Everything that was seen of a unit. Nothing reads some of these values yet. */
export interface UnitPlan {
  slot: number;
  templateId: number | null;
  name: string | null;
  battleUnitId: number | null;
  isLeader: boolean | null;
  level: number | null;
  limitBreak: number | null;
  sigil: number | null;
  resonance: number | null;
  favor: number | null;
  skillLevels: (number | null)[] | null;
  journey: (number | null)[] | null;
  statVector: (number | null)[] | null;
  bloom: boolean | null;
  /** Whether the unit fought. A drafted unit that did not fight was banned. */
  fielded: boolean;
  rosterIndex: number | null;
  equipment: GearPlan[];
  potentials: PotentialPlan[];
}

export interface GearPlan {
  gearSlot: number;
  templateId: number | null;
  name: string | null;
  slotName: string | null;
  level: number | null;
  setId: number | null;
  main: StatPlan | null;
  substats: StatPlan[];
}

export interface StatPlan {
  statId: number | null;
  stat: string | null;
  value: number | null;
  valueRaw: number | null;
}

export interface PotentialPlan {
  ordinal: number;
  potentialId: number | null;
  level: number | null;
  saleIndex: number | null;
  blessing: number | null;
}

interface DraftFacts {
  firstPicker: TeamName | null;
  participants: Record<TeamName, DraftParticipant | null>;
}

/** The first slot for units that were drafted but did not fight. The slots before it are for the team of four. */
const ROSTER_SLOTS = 4;

/** Works out the rows of both sides. `warnings` gets a line for each side or unit that is not stored. */
export function sidePlans(
  decoded: DecodedMatch,
  selfTeam: TeamName | null,
  extras: ExtrasPlan,
  unitName: (templateId: number) => string | null,
  warnings: string[],
): SidePlan[] {
  const draft = draftFacts(decoded);
  return TEAMS.map((team) => sidePlan(decoded, team, selfTeam, draft, extras, unitName, warnings));
}

function draftFacts({ draft_evidence: { snapshots, final_snapshot } }: DecodedMatch): DraftFacts {
  const firstPick = snapshots.find(({ snapshot }) => snapshot?.phase === 'PickUnit_1')?.snapshot;
  const participantOf = (team: TeamName) =>
    final_snapshot?.participants.find((participant) => participant.team === team) ?? null;
  return {
    firstPicker: TEAMS.find((team) => team === firstPick?.active_team) ?? null,
    participants: { Ateam: participantOf('Ateam'), Bteam: participantOf('Bteam') },
  };
}

function sidePlan(
  decoded: DecodedMatch,
  team: TeamName,
  selfTeam: TeamName | null,
  draft: DraftFacts,
  extras: ExtrasPlan,
  unitName: (templateId: number) => string | null,
  warnings: string[],
): SidePlan {
  const perspective = selfTeam === null ? null : team === selfTeam ? 'self' : 'opponent';
  const side = normalisedSide(decoded, team);
  if (!side) warnings.push(`${team} side kept as raw fallback; not stored`);
  const profile = side?.profile;
  const participant = draft.participants[team];
  const playerLevel = sharedLevel(participant);
  const preBans = participant?.f2 ?? [];
  const draftBans = decoded.draft_evidence.draft_ban_requests;
  return {
    team,
    teamValue: extras.enumValues.sideTeams[team],
    uid: idOf(profile?.uid),
    displayName: textOf(profile?.name),
    guild: textOf(profile?.guild),
    region: textOf(profile?.region),
    units: unitPlans(side, team, participant, unitName, warnings),
    playerLevel,
    starLinkLevel: (perspective && extras.starLinkLevels[perspective]) ?? playerLevel,
    breakSkill: (perspective && extras.breakSkills[perspective]) ?? extras.breakSkillsByTeam[team],
    ratingCandidate: perspective === 'opponent' ? integerOf(decoded.opponent_rating_candidate?.value) : null,
    firstPick: draft.firstPicker && draft.firstPicker === team,
    preBan: preBans.length === 1 ? integerOf(preBans[0]) : null,
    draftBanSlot: perspective === 'self' && draftBans.length === 1 ? integerOf(draftBans[0]!.value) : null,
  };
}

/** The decoded side of a team; null when its packet could not be decoded and is kept raw. */
function normalisedSide(decoded: DecodedMatch, team: TeamName): SideRecord | null {
  const side = decoded.sides[team];
  return 'units' in side ? side : null;
}

/** The uid of a team's player in a document. */
export function sideUid(decoded: DecodedMatch, team: TeamName): bigint | null {
  return idOf(normalisedSide(decoded, team)?.profile?.uid);
}

function sharedLevel(participant: DraftParticipant | null): number | null {
  const levels = new Set(participant?.f3.map((candidate) => integerOf(candidate.f1)));
  const [level = null] = levels;
  return levels.size === 1 && level !== null && level > 0 ? level : null;
}

/**
 * The most units of a side, and the most pieces of gear of a unit, that are stored. Real matches have far fewer, but a
 * forged packet with thousands would slow down every list of matches.
 */
const MAX_LISTED = 100;

function unitPlans(
  side: SideRecord | null,
  team: TeamName,
  participant: DraftParticipant | null,
  unitName: (templateId: number) => string | null,
  warnings: string[],
): UnitPlan[] {
  const units: UnitPlan[] = [];
  const brought = side?.units ?? [];
  if (brought.length > MAX_LISTED) {
    warnings.push(`${team} has ${brought.length} units; those after the first ${MAX_LISTED} are not stored`);
  }
  for (const [slot, unit] of brought.slice(0, MAX_LISTED).entries()) {
    if ('template_id' in unit) units.push(unitPlan(unit, slot));
    else warnings.push(`${team} unit ${slot} kept as raw fallback; not stored`);
  }
  const firstSlot = Math.max(ROSTER_SLOTS, brought.length);
  for (const [rosterIndex, candidate] of participant?.f3.entries() ?? []) {
    const templateId = integerOf(candidate.f0);
    if (templateId === null) continue;
    const fought = units.find((unit) => unit.fielded && unit.templateId === templateId);
    if (fought) {
      fought.rosterIndex = rosterIndex;
      continue;
    }
    units.push({
      ...UNSEEN_UNIT,
      slot: firstSlot + rosterIndex,
      templateId,
      name: unitName(templateId),
      limitBreak: integerOf(candidate.f2),
      sigil: integerOf(candidate.f3),
      skillLevels: Array.isArray(candidate.f5) ? candidate.f5.map(integerOf) : null,
      rosterIndex,
    });
  }
  return units;
}

/** The values of a unit that was drafted but did not fight. */
const UNSEEN_UNIT = {
  battleUnitId: null,
  isLeader: null,
  level: null,
  resonance: null,
  favor: null,
  journey: null,
  statVector: null,
  bloom: null,
  fielded: false,
  equipment: [],
  potentials: [],
};

function unitPlan(unit: UnitRecord, slot: number): UnitPlan {
  const { progression, stellar_archive_journey_stats: journey, derived_stat_vector: vector } = unit;
  return {
    slot,
    templateId: integerOf(unit.template_id),
    name: textOf(unit.display_name) || textOf(unit.name),
    battleUnitId: integerOf(unit.battle_unit_id),
    isLeader: boolean(unit.battle_flags.is_leader),
    level: integerOf(progression.level),
    limitBreak: integerOf(progression.limit_break),
    sigil: integerOf(progression.stellar_sigil_stage),
    resonance: integerOf(progression.resonance_stage),
    favor: integerOf(progression.affection_level),
    skillLevels: unit.skill_levels.map(integerOf),
    journey: journey && ARCHIVE_KEYS.map((key) => integerOf(journey[key])),
    statVector: vector?.raw.map(integerOf) ?? null,
    bloom: boolean(unit.raw_fields.f24),
    fielded: true,
    rosterIndex: null,
    // Gear that could not be decoded needs no warning here: the record's issues name it.
    equipment: unit.equipment
      .slice(0, MAX_LISTED)
      .flatMap((piece, gearSlot) => ('template_id' in piece ? [gearPlan(piece, gearSlot)] : [])),
    potentials: unit.potentials_raw.slice(0, MAX_LISTED).map(potentialPlan),
  };
}

function gearPlan(piece: GearRecord, gearSlot: number): GearPlan {
  return {
    gearSlot,
    templateId: integerOf(piece.template_id),
    name: textOf(piece.name),
    slotName: textOf(piece.slot),
    level: integerOf(piece.level),
    setId: integerOf(piece.set?.id),
    main: piece.main_stat && statPlan(piece.main_stat),
    substats: piece.substats
      .slice(0, MAX_LISTED)
      .filter((substat) => substat !== null)
      .map(statPlan),
  };
}

function statPlan(stat: StatRecord): StatPlan {
  return {
    statId: integerOf(stat.stat_id),
    stat: textOf(stat.stat),
    value: Number.isFinite(stat.value) ? (stat.value as number) : null,
    valueRaw: integerOf(stat.value_raw),
  };
}

function potentialPlan(potential: Numbered, ordinal: number): PotentialPlan {
  return {
    ordinal,
    potentialId: integerOf(member(potential, 'f0')),
    level: integerOf(member(potential, 'f1')),
    saleIndex: integerOf(member(potential, 'f2')),
    blessing: integerOf(member(potential, 'f3')),
  };
}
