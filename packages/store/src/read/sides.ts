// The two sides of a match: who played, what was drafted and what fought.
import type { TeamName } from '@orvane/engine';
import type {
  GearLine,
  SideDetail,
  SideSummary,
  StatLine,
  StoredUnitDetail,
  UnitSummary,
} from '../../types.ts';
import type { SqlInteger, SqliteDriver } from '../driver.ts';
import { flagOf, journeyOf, listOf, numbersOf } from './values.ts';

interface PlayerRow {
  side: TeamName;
  uid: string | null;
  pseudonym: string | null;
  display_name: string | null;
  guild: string | null;
  region: string | null;
  first_pick: number | null;
  pre_ban_template_id: number | null;
  star_link_level: number | null;
  break_skill_id: number | null;
  break_skill_level: number | null;
}

interface UnitRow {
  side: TeamName;
  slot: number;
  template_id: number | null;
  name: string | null;
  level: number | null;
  limit_break: number | null;
  sigil: number | null;
  fielded: number;
  banned_in_draft: number;
  roster_index: number | null;
  resonance: number | null;
  favor: number | null;
  skill_levels: string | null;
  journey: string | null;
  stat_vector: string | null;
  is_leader: number | null;
}

interface GearRow {
  template_id: number | null;
  name: string | null;
  slot_name: string | null;
  level: number | null;
  set_id: number | null;
  main_stat_id: number | null;
  main_stat: string | null;
  main_value: number | null;
  main_value_raw: number | null;
  substats: string;
}

/** The stored rows of one side. If a match was stored without a document, there are none, not even the player's. */
export interface SideRows {
  team: TeamName;
  player: PlayerRow | null;
  units: UnitRow[];
}

export function readSides(driver: SqliteDriver, matchId: SqlInteger): Record<TeamName, SideRows> {
  const players = driver
    .prepare<PlayerRow>(
      `SELECT side, CAST(uid AS TEXT) AS uid, pseudonym, display_name, guild, region, first_pick,
              pre_ban_template_id, star_link_level, break_skill_id, break_skill_level
       FROM match_players LEFT JOIN players USING (uid) WHERE match_id = ?`,
    )
    .all(matchId);
  const units = driver
    .prepare<UnitRow>(
      `SELECT side, slot, template_id, name, level, limit_break, sigil, fielded, banned_in_draft, roster_index,
              resonance, favor, skill_levels, journey, stat_vector, is_leader
       FROM match_units WHERE match_id = ? ORDER BY side, slot`,
    )
    .all(matchId);
  const rowsOf = (team: TeamName) => ({
    team,
    player: players.find(({ side }) => side === team) ?? null,
    units: units.filter(({ side }) => side === team),
  });
  return { Ateam: rowsOf('Ateam'), Bteam: rowsOf('Bteam') };
}

export function sideSummary({ team, player, units }: SideRows): SideSummary {
  const starLinkLevel = player?.star_link_level ?? null;
  return {
    pseudonym: player?.pseudonym ?? '',
    displayName: player?.display_name ?? null,
    guild: player?.guild ?? null,
    region: player?.region ?? null,
    roster: roster(units),
    preBanTemplateId: player?.pre_ban_template_id ?? null,
    firstPick: flagOf(player?.first_pick ?? null),
    level: starLinkLevel,
    team,
    starLinkLevel,
    uid: player?.uid ?? null,
  };
}

export function readSideDetail(driver: SqliteDriver, matchId: SqlInteger, side: SideRows): SideDetail {
  const skillId = side.player?.break_skill_id ?? null;
  const level = side.player?.break_skill_level ?? null;
  return {
    ...sideSummary(side),
    units: side.units.filter(isFielded).map((unit) => readUnit(driver, matchId, unit)),
    breakSkill: skillId === null || level === null ? null : { skillId, level },
  };
}

/** The units in draft order. If the draft was not seen, they come in the order of the battle. */
function roster(units: readonly UnitRow[]): UnitSummary[] {
  const drafted = units
    .filter((unit) => unit.roster_index !== null)
    .sort((a, b) => a.roster_index! - b.roster_index!);
  const undrafted = units.filter((unit) => unit.roster_index === null && isFielded(unit));
  const sideLevel = uniformLevel(units);
  return [...drafted, ...undrafted].map((unit) => unitSummary(unit, sideLevel));
}

export function isFielded(unit: UnitRow): boolean {
  return unit.fielded === 1;
}

/**
 * The level that all fielded units of a side share, else null. Units that were drafted but did not fight are shown with
 * it.
 */
function uniformLevel(units: readonly UnitRow[]): number | null {
  const [level = null, ...others] = new Set(units.filter(isFielded).map((unit) => unit.level));
  return others.length === 0 ? level : null;
}

function unitSummary(unit: UnitRow, sideLevel: number | null): UnitSummary {
  return {
    templateId: unit.template_id ?? 0,
    name: unit.name,
    level: unit.level ?? sideLevel ?? 0,
    limitBreak: unit.limit_break,
    sigil: unit.sigil,
    fielded: isFielded(unit),
    bannedInDraft: unit.banned_in_draft === 1,
    levelObserved: unit.level !== null,
  };
}

/** Reads a fielded unit with its gear and potentials. */
export function readUnit(driver: SqliteDriver, matchId: SqlInteger, unit: UnitRow): StoredUnitDetail {
  const gear = driver
    .prepare<GearRow>(
      `SELECT template_id, name, slot_name, level, set_id, main_stat_id, main_stat, main_value, main_value_raw, substats
       FROM match_equipment WHERE match_id = ? AND side = ? AND slot = ? ORDER BY gear_slot`,
    )
    .all(matchId, unit.side, unit.slot);
  const potentials = driver
    .prepare<StoredUnitDetail['potentials'][number]>(
      `SELECT potential_id AS potentialId, level FROM match_potentials
       WHERE match_id = ? AND side = ? AND slot = ? ORDER BY ordinal`,
    )
    .all(matchId, unit.side, unit.slot);
  const statVector = numbersOf(unit.stat_vector);
  return {
    ...unitSummary(unit, null),
    resonance: unit.resonance,
    favor: unit.favor,
    skillLevels: numbersOf(unit.skill_levels),
    journey: journeyOf(unit.journey),
    equipment: gear.map(gearLine),
    potentials,
    isLeader: flagOf(unit.is_leader),
    statVector: statVector.length > 0 ? statVector : null,
  };
}

function gearLine(piece: GearRow): GearLine {
  const main = {
    statId: piece.main_stat_id,
    stat: piece.main_stat,
    value: piece.main_value,
    valueRaw: piece.main_value_raw,
  };
  return {
    slot: piece.slot_name,
    templateId: piece.template_id ?? 0,
    name: piece.name,
    level: piece.level,
    setId: piece.set_id,
    mainStat: Object.values(main).some((value) => value !== null) ? main : null,
    substats: listOf<StoredSubstat>(piece.substats).map(substat),
  };
}

function substat({ stat_id: statId, stat, value, value_raw: valueRaw }: StoredSubstat): StatLine {
  return { statId, stat, value, valueRaw };
}

/** One entry of a gear piece's stored `substats`. */
export interface StoredSubstat {
  stat_id: number | null;
  stat: string | null;
  value: number | null;
  value_raw: number | null;
}
