// Reads the actions of a fight. They must be read in order: each hit starts from the HP that the one before it left.
import { at, type Decoded, enumName, orderedValues } from '@orvane/capture';
import { addIssue, addIssueOnce, listOf, valueAt } from '../decoded-values.ts';
import { MAX_FIGHT_HITS, MAX_FIGHTERS } from '../fight-limits.ts';
import type { TeamName } from '../types.ts';
import { OPENING_ROLL_MAX_UNITS } from './constants.ts';
import { type HitContext, readAll, readHeal, readHit, seed } from './hits.ts';
import { type KeptAction, lose, type NovaUse, type PacketSource, type Remarks } from './packets.ts';
import {
  enumValue,
  numberOf,
  numberOrNull,
  readBuffEvents,
  readSnapshot,
  readUnitState,
  teamOf,
} from './snapshots.ts';
import type {
  ActionBase,
  AddDamageAction,
  AddedDamageGroup,
  BattleAction,
  BattleMode,
  BattleUnit,
  BreakSkillBlock,
  Guard,
  HealRecord,
  HitRecord,
  NovaAction,
  ResultAction,
  SkillAction,
  SpawnAction,
  TeamSnapshot,
  TurnAction,
} from './types.ts';

/** The position of the payload in each kind of action. An action with its payload elsewhere is read as kind 'other'. */
const SLOT_SPAWN = 2;
const SLOT_SELECT_TURN_UNIT = 3;
const SLOT_DO_SKILL = 4;
const SLOT_UNIT_DEAD = 6;
const SLOT_BATTLE_RESULT = 7;
const SLOT_ADD_DAMAGE = 10;

const BREAK_SKILL_SLOT = 'NSI_SKILL_ORBITAL';

/** What is known of a fight while its actions are read, one after another. */
export interface Reading extends HitContext, Remarks {
  mode: BattleMode;
  /** The latest state of each Break Skill, by the id of the unit that stands for it. */
  breakSkillActors: Map<number, BreakSkillBlock>;
  /** The ids of the units that boards have shown, at most `MAX_FIGHTERS`. */
  fighters: Set<number>;
  spawned: boolean;
  secondHitLists: number;
  hits: number;
}

/** An action's packet, and how issues name the action. */
interface Source extends PacketSource {
  where: string;
}

export function typeOf(action: KeptAction): string {
  const type = at(action.fields, 1);
  return enumName(type) ?? String(enumValue(type));
}

/** The members of one kind of action, without those that all actions have. */
type Own<Action extends BattleAction> = Omit<Action, keyof ActionBase>;

export function readAction(kept: KeptAction, type: string, reading: Reading): BattleAction {
  const slot = kept.fields.findIndex((field, index) => index >= 2 && field !== null);
  const fields = orderedValues(at(kept.fields, slot), reading.schema);
  const where = `Action ${kept.id} (${type})`;
  const source: Source = { ...kept, where };
  const base = baseOf(kept, String(kept.id));
  const pve = reading.mode === 'pve';
  if (type === 'Spawn' && slot === SLOT_SPAWN) return { ...base, ...readSpawn(fields, where, reading) };
  if (type === 'SelectTurnUnit' && slot === SLOT_SELECT_TURN_UNIT) {
    return { ...base, ...readTurn(fields, source, reading) };
  }
  if (type === 'DoSkill' && slot === SLOT_DO_SKILL) return { ...base, ...readSkill(fields, source, reading) };
  if (type === 'BattleResult' && slot === SLOT_BATTLE_RESULT)
    return { ...base, ...readResult(fields, reading) };
  // These two are read in boss fights only: the stored summaries of ranked fights were made without them.
  if (pve && type === 'UnitDead' && slot === SLOT_UNIT_DEAD) {
    const state = readUnitState(at(fields, 1), reading);
    return { ...base, kind: 'unitDead', unitId: numberOf(at(fields, 0)), state, after: [] };
  }
  if (pve && type === 'AddDamage' && slot === SLOT_ADD_DAMAGE) {
    return { ...base, ...readAddedDamage(fields, source, reading) };
  }
  return { ...base, kind: 'other', type, payloadSlot: slot < 0 ? null : slot };
}

function baseOf({ packetId, place }: PacketSource, actionId: string | null): ActionBase {
  return { actionId, packetId, frameSequence: String(place.sequence) };
}

function readBoards(
  teamA: readonly Decoded[],
  teamB: readonly Decoded[],
  where: string,
  reading: Reading,
): TeamSnapshot[] {
  const read = (records: readonly Decoded[], team: TeamName) =>
    records.map((record) => readSnapshot(record, { team, where }, reading));
  const boards = [...read(teamA, 'Ateam'), ...read(teamB, 'Bteam')].filter((board) => board !== null);
  for (const { breakSkill } of boards) {
    if (breakSkill !== null) reading.breakSkillActors.set(breakSkill.unitId, breakSkill);
  }
  return boards.map((board) => withFighters(board, reading));
}

/** The board without the units that are too many: only the first `MAX_FIGHTERS` of a fight are kept. */
function withFighters(board: TeamSnapshot, { fighters, issues }: Reading): TeamSnapshot {
  for (const { unitId } of board.units) if (fighters.size < MAX_FIGHTERS) fighters.add(unitId);
  const units = board.units.filter(({ unitId }) => fighters.has(unitId));
  if (units.length < board.units.length) {
    addIssueOnce(issues, `More than ${MAX_FIGHTERS} units fight: the others are left out`);
  }
  return { ...board, units };
}

/** Reads one of an action's lists, and reports each record that could not be read. */
function readList<T>(
  list: Decoded,
  listName: string,
  read: (record: Decoded) => T | null,
  source: Source,
  reading: Reading,
): T[] {
  return readAll(listOf(list), read, (index, reason) =>
    lose(
      source,
      `${source.where}: the record at index ${index} of the ${listName} ${reason}, so what it recorded is not in the log`,
      reading,
    ),
  );
}

function readHits(
  list: Decoded,
  listName: string,
  rolled: boolean,
  source: Source,
  reading: Reading,
): HitRecord[] {
  const read = (record: Decoded) => readHit(record, reading, source.where, rolled);
  const room = MAX_FIGHT_HITS - reading.hits;
  const records = listOf(list);
  reading.hits += records.length;
  return readList(records.slice(0, Math.max(room, 0)), listName, read, source, reading);
}

function readHeals(list: Decoded, listName: string, source: Source, reading: Reading): HealRecord[] {
  return readList(list, listName, (record) => readHeal(record, reading), source, reading);
}

function readSpawn(fields: readonly Decoded[], where: string, reading: Reading): Own<SpawnAction> {
  const after = readBoards([at(fields, 1)], [at(fields, 2)], where, reading);
  seed(reading.tracked, after);
  const roster = new Map<number, Decoded[]>();
  for (const unit of [...listOf(at(fields, 3)), ...listOf(at(fields, 4))]) {
    const unitFields = orderedValues(unit, reading.schema);
    if (unitFields.length > 0) roster.set(numberOf(at(unitFields, 11)), unitFields);
  }
  const units = after.flatMap((board) =>
    board.units.map((state, slot): BattleUnit => {
      const unit = roster.get(state.unitId) ?? [];
      const leader = at(unit, 12);
      return {
        unitId: state.unitId,
        team: teamOf(at(unit, 16)) ?? board.team,
        slot,
        templateId: numberOrNull(at(unit, 1)),
        maxHp: state.maxHp,
        speed: state.speed,
        leader: typeof leader === 'boolean' ? leader : null,
      };
    }),
  );
  if (reading.mode === 'pvp' && !reading.spawned && units.length > OPENING_ROLL_MAX_UNITS) {
    addIssue(
      reading.issues,
      `${where}: the spawn lists ${units.length} units, more than the ${OPENING_ROLL_MAX_UNITS} an opening speed roll is read for, so none is read`,
    );
  }
  reading.spawned = true;
  return { kind: 'spawn', units, after };
}

function readTurn(fields: readonly Decoded[], source: Source, reading: Reading): Own<TurnAction> {
  const { schema, label, tracked } = reading;
  // At the start of a turn, heals come before hits; in a skill, they come last. The order counts, since each hit and
  // heal starts from the HP that the one before it left.
  const heals = readHeals(at(fields, 3), 'turn-start heal list (f3)', source, reading);
  const hits = readHits(at(fields, 2), 'turn-start hit list (f2)', false, source, reading);
  const [teamA, teamB] = [at(fields, 4), at(fields, 5)];
  const after = readBoards([teamA], [teamB], source.where, reading);
  seed(tracked, after);
  return {
    kind: 'turn',
    turn: numberOrNull(valueAt(at(fields, 1), schema, [2])),
    unitId: numberOf(at(fields, 0)),
    hits,
    heals,
    buffEvents: readBuffEvents([teamA, teamB], schema, label),
    after,
  };
}

function readSkill(fields: readonly Decoded[], source: Source, reading: Reading): Own<SkillAction> {
  const { where } = source;
  const { schema, label, tracked, issues } = reading;
  const [teamA, teamB] = [listOf(at(fields, 8)), listOf(at(fields, 9))];
  const boards = readBoards(teamA, teamB, where, reading);
  const before = boardsOfPhase(boards, 'SKILL_START', 0);
  const after = boardsOfPhase(boards, 'SKILL_END', -1);
  seed(tracked, before);
  const hits = readHits(at(fields, 5), 'hit list (f5)', true, source, reading);
  if (listOf(at(fields, 6)).length > 0) reading.secondHitLists += 1;
  const extraHits = readHits(at(fields, 6), 'second hit list (f6)', true, source, reading);
  const heals = readHeals(at(fields, 7), 'heal list (f7)', source, reading);
  seed(tracked, after);

  const actorUnitId = numberOf(at(fields, 0));
  const target = numberOf(at(fields, 3));
  // The action's first board shows the Break Skill as it was before this use.
  const block =
    boards.find((board) => board.breakSkill?.unitId === actorUnitId)?.breakSkill ??
    reading.breakSkillActors.get(actorUnitId);
  const skillSlot = label(at(fields, 2), 'skill slot');
  if (block === undefined && skillSlot === BREAK_SKILL_SLOT) {
    addIssue(issues, `${where}: a Break Skill slot used by unit ${actorUnitId}, which no team block names`);
  }
  const blockSkill = block !== undefined && block.skillId > 0 ? block.skillId : null;
  const guard = readGuard(at(fields, 4), target, where, reading);
  return {
    kind: 'skill',
    actorUnitId,
    attackType: label(at(fields, 1), 'attack type'),
    skillSlot,
    skillId: skillIdOf(boards, actorUnitId, enumValue(at(fields, 2))) ?? blockSkill,
    targetUnitId: target > 0 ? target : null,
    guard,
    declared: null,
    breakSkill: block !== undefined,
    hits,
    extraHits,
    heals,
    buffEvents: readBuffEvents([...teamA, ...teamB], schema, label),
    before,
    after,
  };
}

/** The boards of a phase, one for each team: its first one (0) or its last one (-1). */
function boardsOfPhase(boards: readonly TeamSnapshot[], phase: string, which: 0 | -1): TeamSnapshot[] {
  const ofPhase = boards.filter((board) => board.phase === phase);
  const byTeam = Map.groupBy(ofPhase, ({ team }) => team);
  return Array.from(byTeam.values(), (ofTeam) => ofTeam.at(which)!);
}

/** The id of the skill that the actor has in a slot, from the first board that shows one there. */
function skillIdOf(boards: readonly TeamSnapshot[], actorUnitId: number, slot: number | null): number | null {
  if (slot === null) return null;
  for (const board of boards) {
    const skillId = board.units.find((unit) => unit.unitId === actorUnitId)?.skillIds[slot] ?? 0;
    if (skillId > 0) return skillId;
  }
  return null;
}

function readGuard(record: Decoded, target: number, where: string, reading: Reading): Guard | null {
  if (record === null) return null;
  const fields = orderedValues(record, reading.schema);
  const [picked, guard] = [numberOf(at(fields, 0)), numberOf(at(fields, 1))];
  if (picked <= 0 || guard <= 0 || picked === guard) {
    addIssue(reading.issues, `${where}: a guard record that names no redirect (${picked} to ${guard})`);
    return null;
  }
  if (guard !== target) addIssue(reading.issues, `${where}: guard ${guard} is not the target ${target}`);
  return { pickedUnitId: picked, guardUnitId: guard };
}

function readResult(fields: readonly Decoded[], { schema, label }: Reading): Own<ResultAction> {
  const header = orderedValues(at(fields, 0), schema);
  return {
    kind: 'result',
    winner: label(at(header, 0), 'fight result'),
    turns: numberOrNull(at(header, 2)),
  };
}

function readAddedDamage(fields: readonly Decoded[], source: Source, reading: Reading): Own<AddDamageAction> {
  const { where } = source;
  const groups: AddedDamageGroup[] = [];
  for (const [index, record] of listOf(at(fields, 0)).entries()) {
    if (record === null) {
      const error = `${where}: group ${index} is null, so the damage it added is not in the log`;
      lose(source, error, reading);
      continue;
    }
    const group = orderedValues(record, reading.schema);
    const listName = `hit list (f1) of group ${index}`;
    const hits = readHits(at(group, 1), listName, false, source, reading);
    // An added hit names unit 0 as its attacker. There is no such unit, so no later hit may start from its state.
    reading.tracked.delete(0);
    const after = readBoards([at(group, 2)], [at(group, 3)], where, reading);
    seed(reading.tracked, after);
    groups.push({
      buffId: numberOf(at(group, 0)),
      hits: hits.map((hit) => ({ ...hit, attackerUnitId: hit.attackerUnitId || null })),
      after,
    });
  }
  return { kind: 'addDamage', groups, after: groups.flatMap((group) => group.after) };
}

/** Reads a Nova Force use, after all other actions: no hit starts from its boards. */
export function readNova(use: NovaUse, reading: Reading): NovaAction {
  const fields = orderedValues(use.packet, reading.schema);
  const where = `Nova Force use (sequence ${use.place.sequence})`;
  return {
    ...baseOf(use, null),
    kind: 'nova',
    unitId: numberOf(at(fields, 0)),
    level: numberOf(at(fields, 1)),
    after: readBoards([at(fields, 2)], [at(fields, 3)], where, reading),
  };
}
