/*
 * Checks the battle log in two ways. The first tests play an invented evening from a seed, turn it
 * into capture bytes, read the frames back and compare the log built from them with the
 * generator's own account of the fight. The later tests put chosen contents into a copy of a real
 * frame, to show what happens to repeated, lost, misplaced or contradictory data. One evening is
 * played when the module loads and is shared by many tests, so its frames and its log must not be
 * changed.
 */
import {
  collectCaptureFrames,
  type FrameEvent,
  PID_BATTLE_NEXT_TURN_ACK,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_SELECT_SKILL_ACK,
  PID_BATTLE_SELECT_SKILL_NOT,
  PID_BATTLE_SELECT_SKILL_REQ,
  PID_BATTLE_START_NOT,
  PID_BATTLE_USE_NOVA_FORCE_NOT,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_PVP_DATA_ACK,
} from '@orvane/capture';
import { describe, expect, it } from 'vitest';
import { captureBytes } from '../../../../tools/traffic/capture.ts';
import type { Value } from '../../../../tools/traffic/encode.ts';
import { playEvening } from '../../../../tools/traffic/evening.ts';
import type { EveningPlan, PlayedFight } from '../../../../tools/traffic/types.ts';
import { refilled, schema } from '../test-frames.ts';
import { buildBattleLog } from './log.ts';
import { openingSpeedRoll } from './opening-roll.ts';
import { summarizeBattle } from './summary.ts';
import type { BattleAction, BattleLogRecord, HealRecord, HitRecord, SkillAction } from './types.ts';

function play(plan: EveningPlan) {
  const played = playEvening(plan);
  return { played, frames: collectCaptureFrames(captureBytes(played)).frames };
}

/** An action of the log, in the form in which the invented evening lists what it played. */
function retold(action: BattleAction): object {
  // Keeps only what the evening also records of a hit. The split of the damage and the breakdown
  // are left to other assertions.
  const hits = (list: HitRecord[]) =>
    list.map((hit) => ({
      target: hit.targetUnitId,
      damage: hit.damage,
      hpAfter: hit.targetHpAfter,
      outcome: hit.outcome,
    }));
  const heals = (list: HealRecord[]) =>
    list.map((heal) => ({ target: heal.targetUnitId, amount: heal.amount, hpAfter: heal.targetHpAfter }));
  // The log holds ids as text and the evening as bigints. Null has to be kept apart, because
  // BigInt(null) throws.
  const id = action.actionId === null ? null : BigInt(action.actionId);
  switch (action.kind) {
    case 'turn': {
      const { turn, unitId } = action;
      return { kind: 'turn', id, turn, unitId, hits: hits(action.hits), heals: heals(action.heals) };
    }
    case 'skill':
      return {
        kind: 'skill',
        id,
        actor: action.actorUnitId,
        attack: action.attackType,
        slot: action.skillSlot,
        skillId: action.skillId,
        target: action.targetUnitId,
        guard: action.guard && { picked: action.guard.pickedUnitId, guard: action.guard.guardUnitId },
        hits: hits(action.hits),
        heals: heals(action.heals),
      };
    case 'nova':
      return { kind: 'nova', id, unitId: action.unitId, level: action.level };
    case 'addDamage':
      // The evening lists added damage as one buff with one list of hits, so the groups are joined
      // and the first group's buff stands for them all.
      return {
        kind: 'added',
        id,
        buffId: action.groups[0]?.buffId,
        hits: hits(action.groups.flatMap((group) => group.hits)),
      };
    case 'unitDead':
      return { kind: 'dead', id };
    // The log has no kind of its own for the start of a wave, so it arrives here as "other". An
    // action that the log failed to read as its proper kind would also come out as a wave, and
    // then differ from the evening's list.
    case 'other':
      return { kind: 'wave', id };
    default:
      // Kinds without a case above are compared by kind and id alone, so an error in the rest of
      // their contents does not show up here.
      return { kind: action.kind, id };
  }
}

/**
 * The issues and losses come first, so that a failure shows why actions are missing before it
 * shows the long difference between the lists. A null log fails at the first line, since undefined
 * is not an empty list.
 */
function expectAsPlayed(log: BattleLogRecord | null, fight: PlayedFight): void {
  expect(log?.issues).toEqual([]);
  expect(log?.undecodable).toEqual([]);
  expect(log?.actions.map(retold)).toEqual(fight.actions);
  const ends = log && summarizeBattle(log).units.map(({ unitId, hpEnd }) => [unitId, hpEnd] as const);
  expect(new Map(ends)).toEqual(fight.hpEnd);
}

const { played, frames } = play({ seed: 41 });
const { fight } = played.matches[0]!;
/**
 * Built without options, which gives a ranked log with a K of 300.
 */
const log = buildBattleLog(frames, schema)!;
const skills = (record: BattleLogRecord) => record.actions.filter((action) => action.kind === 'skill');

describe('a ranked fight', () => {
  it.each([1, 2, 3, 4, 5, 6, 41])('is told action by action as it was played (%i)', (seed) => {
    const evening = play({ seed });
    expectAsPlayed(buildBattleLog(evening.frames, schema), evening.played.matches[0]!.fight);
  });

  it('names its units, Break Skills and result', () => {
    const { sides, winner } = played.matches[0]!;
    // The order is part of the check: the units of Ateam, then those of Bteam, each team by slot,
    // with the unit on slot 0 as leader.
    expect(log.units).toMatchObject(
      (['Ateam', 'Bteam'] as const).flatMap((team) =>
        sides[team].units.map(({ battleUnitId, templateId }, slot) => ({
          unitId: battleUnitId,
          templateId,
          team,
          slot,
          leader: slot === 0,
        })),
      ),
    );
    expect(log.breakSkills).toMatchObject([
      { team: 'Ateam', ...sides.Ateam.breakSkill },
      { team: 'Bteam', ...sides.Bteam.breakSkill },
    ]);
    expect(log.result).toEqual({ winner: `${winner}Win`, turns: fight.turns });
    // Each turn has one SelectTurnUnit action, so a turn that was lost or counted twice would
    // break this.
    expect(log.actionCounts.get('SelectTurnUnit')).toBe(fight.turns);
  });

  it('finds the skill that each command led to', () => {
    const commanded = skills(log).filter((skill) => skill.declared !== null);
    // Without this minimum, the loop below would pass on an empty list and prove nothing.
    expect(commanded.length).toBeGreaterThan(10);
    for (const skill of commanded) {
      expect(skill.declared).toMatchObject({ slot: skill.skillSlot, retargeted: false });
    }
    // A request is only what the client asked for, and the log ties no action to it. The check on
    // the length is needed because `every` is true for an empty list.
    const requests = log.selections.filter((selection) => selection.packetId === PID_BATTLE_SELECT_SKILL_REQ);
    expect(requests.length).toBeGreaterThan(0);
    expect(requests.every((selection) => selection.actionId === null)).toBe(true);
  });

  it('accounts for the damage of every hit, and finds the opening speed rolls', () => {
    expect(log).toMatchObject({ unexplainedHits: 0, breakdownMismatches: 0, retargets: 0, defConstant: 300 });
    expect(openingSpeedRoll(log)).toMatchObject({ fits: true, firstUnitId: expect.any(Number) });
  });

  it('continues after a reconnect, which is reported', () => {
    const resumed = play({ seed: 8, activities: [{ kind: 'match', reconnect: true }] });
    const record = buildBattleLog(resumed.frames, schema);
    // The reconnect itself is an issue, so expectAsPlayed, which wants none, cannot be used. The
    // list must hold this one entry and no complaint about actions around the break.
    expect(record?.issues).toEqual([expect.stringContaining('Battle packets came on 2 server connections')]);
    expect(record?.actions.map(retold)).toEqual(resumed.played.matches[0]!.fight.actions);
  });
});

it('a boss fight is read as it was played, with the damage that effects added', () => {
  const boss = play({ seed: 2, activities: [{ kind: 'attempt', on: 'own' }] });
  // The mode selects the K of 3000 against which the DEF ratios of the hits are checked.
  const record = buildBattleLog(boss.frames, schema, { mode: 'pve' });
  expect(record).toMatchObject({ mode: 'pve', defConstant: 3000, unexplainedHits: 0, undecodable: [] });
  expect(record?.actions.map(retold)).toEqual(boss.played.attempts[0]!.fight.actions);
});

describe('frames with repeated, missing or unusual contents', () => {
  // Lends its connection to the frames made below, so that they count as coming from the fight's
  // server.
  const first = frames.find((frame) => frame.packetId === PID_BATTLE_START_NOT)!;
  /** A frame from the fight's server with another packet, later than all frames of the fight. */
  const frameWith = (packetId: number, fields: Value, sequence = 900n): FrameEvent => ({
    ...refilled(first, packetId, fields),
    sequence,
  });
  // An action is a record of its id at 0, its type at 1 and a payload whose position depends on
  // the type: 3 for a turn, 4 for a skill.
  const turn = (id: bigint, unitId: number): Value => ({
    0: id,
    1: 'SelectTurnUnit',
    3: [unitId, [1, 1, 1]],
  });
  const build = (...list: FrameEvent[]) => buildBattleLog(list, schema);
  // This is 2 to the power of 53. As a plain number, BIG + 1n would round to the same value as
  // BIG, so the two actions below stay apart only if ids are never turned into numbers.
  const BIG = 9007199254740992n;

  it('keep one copy of an action, and report one with other content', () => {
    // The first packet lists the higher id first, yet the log has the lower one first. The second
    // packet repeats an action with the same content and is passed over in silence. The third
    // gives that id to unit 3, which contradicts the copy already kept, and also holds a null
    // entry.
    const record = build(
      frameWith(PID_BATTLE_NEXT_TURN_NOT, [[turn(BIG + 1n, 1), turn(BIG, 2)]]),
      frameWith(PID_BATTLE_NEXT_TURN_ACK, ['NEC_OK', 1, [turn(BIG, 2)]], 901n),
      frameWith(PID_BATTLE_NEXT_TURN_ACK, ['NEC_OK', 1, [turn(BIG, 3), null]], 902n),
    );
    expect(record?.actions).toMatchObject([
      { actionId: String(BIG), packetId: PID_BATTLE_NEXT_TURN_NOT, unitId: 2 },
      { actionId: String(BIG + 1n), unitId: 1 },
    ]);
    const other = `action ${BIG} repeats the id of an action in packet 608 (sequence 900) with other content, so it is not in the log`;
    const nothing =
      'the action list holds a null entry at index 1, so whatever action it stood for is not in the log';
    expect(record?.undecodable).toEqual([
      { packetId: PID_BATTLE_NEXT_TURN_ACK, frameSequence: '902', error: other },
      { packetId: PID_BATTLE_NEXT_TURN_ACK, frameSequence: '902', error: nothing },
    ]);
    // Each loss is told twice: as an entry with its packet and sequence, and as an issue with the
    // same text behind a prefix.
    expect(record?.issues).toEqual([other, nothing].map((text) => `Packet 607 (sequence 902): ${text}`));
  });

  it('give each Nova Force use once, between the actions around it', () => {
    const nova = frameWith(PID_BATTLE_USE_NOVA_FORCE_NOT, [2, 3], 901n);
    // The frame at 905 repeats the use at 901 and is dropped, although other actions came in
    // between. The use at 903 differs in its second value, so it is a use of its own.
    const record = build(
      frameWith(PID_BATTLE_NEXT_TURN_NOT, [[turn(1n, 1)]], 900n),
      nova,
      { ...nova, sequence: 905n },
      frameWith(PID_BATTLE_NEXT_TURN_NOT, [[turn(2n, 1)]], 902n),
      frameWith(PID_BATTLE_USE_NOVA_FORCE_NOT, [2, 4], 903n),
    );
    expect(record?.actions.map(({ kind }) => kind)).toEqual(['turn', 'nova', 'turn', 'nova']);
    expect(record?.actionCounts.get('UseNovaForce')).toBe(2);
    // A Nova Force use alone does not make a fight, so there is no log.
    expect(build(nova)).toBeNull();
    // Without its first byte the body cannot be decoded. This gives a log without actions rather
    // than null, so that the loss is still reported.
    const damaged = { ...nova, body: nova.body.subarray(1) };
    expect(build(damaged)).toMatchObject({
      actions: [],
      undecodable: [{ packetId: PID_BATTLE_USE_NOVA_FORCE_NOT, frameSequence: '901' }],
    });
  });

  it("give a team's Break Skill from its first spawn, or without a spawn from the first board", () => {
    const board = (team: string, skillId: number): Value => ({ 11: [501, 90, team, skillId, 3] });
    // Ateam is seen with 101 on the turn's board, then 103 and 104 in spawns. The first spawn wins
    // over the earlier board and the later spawn, which gives 103. Bteam never spawns, so the 102
    // of its board is used.
    const actions: Value = [
      { 0: 1n, 1: 'SelectTurnUnit', 3: { 4: board('Ateam', 101), 5: board('Bteam', 102) } },
      { 0: 2n, 1: 'Spawn', 2: { 1: board('Ateam', 103) } },
      { 0: 3n, 1: 'Spawn', 2: { 1: board('Ateam', 104) } },
    ];
    expect(build(frameWith(PID_BATTLE_NEXT_TURN_NOT, [actions]))?.breakSkills).toEqual([
      { team: 'Ateam', unitId: 90, templateId: 501, skillId: 103, level: 3 },
      { team: 'Bteam', unitId: 90, templateId: 501, skillId: 102, level: 3 },
    ]);
  });

  it('give an action of kind "other" for boss-fight actions and for a payload in the wrong place', () => {
    // The type alone does not decide the kind. DoSkill has its payload at 3 here, where a turn has
    // it, so it is not read as a skill; the type and the position found are kept instead. An
    // action without a payload has null as its position.
    const actions: Value = [
      { 0: 1n, 1: 'UnitDead', 6: [5] },
      { 0: 2n, 1: 'DoSkill', 3: [5] },
      { 0: 3n, 1: 'WaveStart' },
    ];
    expect(build(frameWith(PID_BATTLE_NEXT_TURN_NOT, [actions]))?.actions).toMatchObject([
      { kind: 'other', type: 'UnitDead', payloadSlot: 6 },
      { kind: 'other', type: 'DoSkill', payloadSlot: 3 },
      { kind: 'other', type: 'WaveStart', payloadSlot: null },
    ]);
  });

  it('report a command that was refused, and one that hit another unit', () => {
    const skill = (id: bigint): Value => ({
      0: id,
      1: 'DoSkill',
      4: [1, 'NormalAttack', 'NSI_SKILL_1_ATTACK', 6],
    });
    // Both skills hit unit 6 after a selection that picked unit 7. The first selection was
    // refused, so its pick is not held against the skill. The second stands, so its skill counts
    // as retargeted, and its slot differs too.
    const record = build(
      frameWith(PID_BATTLE_SELECT_SKILL_ACK, ['NEC_NOT_YOUR_TURN', 7, 'NSI_SKILL_1_ATTACK'], 899n),
      frameWith(PID_BATTLE_NEXT_TURN_NOT, [[skill(1n)]], 900n),
      frameWith(PID_BATTLE_SELECT_SKILL_NOT, [7, 'NSI_SKILL_2_SPECIAL'], 901n),
      frameWith(PID_BATTLE_NEXT_TURN_NOT, [[skill(2n)]], 902n),
    );
    expect(skills(record!).map((one: SkillAction) => one.declared)).toMatchObject([
      { packetId: PID_BATTLE_SELECT_SKILL_ACK, retargeted: false },
      { packetId: PID_BATTLE_SELECT_SKILL_NOT, retargeted: true, targetUnitId: 7 },
    ]);
    // The last entry is a total for the fight, and it counts 1 because the refused pick is left
    // out.
    expect(record?.issues).toEqual([
      expect.stringMatching(
        /^Action 1 \(DoSkill\): the selection before it was not accepted \(\S+\), so its pick/,
      ),
      'Action 2 (DoSkill): the selection before it named slot NSI_SKILL_2_SPECIAL, the skill used NSI_SKILL_1_ATTACK',
      '1 skill resolved on a unit other than the one picked, with no Preemptive Guard to explain it',
    ]);
  });

  it('leave out a battle on the lobby connection if they also have a ranked start', () => {
    const lobby = frames.find((frame) => frame.packetId === PID_RANK_PVP_DATA_ACK)!;
    const { flow, flowKey, sequence } = lobby;
    // Moves the frame to the lobby connection, right behind a frame that really came over it. Only
    // the connection marks it as foreign, as its contents are those of an ordinary turn.
    const outside = {
      ...frameWith(PID_BATTLE_NEXT_TURN_NOT, [[turn(1n, 99)]]),
      flow,
      flowKey,
      sequence: sequence + 1n,
    };
    const record = buildBattleLog([...frames, outside], schema);
    expect(record?.actions).toHaveLength(log.actions.length);
    expect(record?.issues).toEqual([
      '1 battle frame on the lobby connection (a battle outside ranked play) left out: the frames hold a ranked start, and that battle is not its fight',
    ]);
    // The same frames without the ranked start: now nothing tells which battle is the ranked one,
    // so the lobby's action is kept and the log has one more.
    const unranked = [...frames, outside].filter((frame) => frame.packetId !== PID_PVP_START_BATTLE_NOT);
    expect(buildBattleLog(unranked, schema)?.actions).toHaveLength(log.actions.length + 1);
  });

  it('lose nothing by packets that the schema does not know, even if these cannot be unpacked', () => {
    const { [PID_BATTLE_USE_NOVA_FORCE_NOT]: _, ...packet_ids } = schema.packet_ids;
    // The body is marked as compressed but is not, so an attempt to unpack it would fail. The
    // packet must be passed over by its id before that.
    const unknown = { ...frameWith(PID_BATTLE_USE_NOVA_FORCE_NOT, [2, 3]), compressed: true };
    const record = buildBattleLog([...Array(9).fill(unknown), ...frames], { ...schema, packet_ids });
    expect(record).toMatchObject({ isCut: false, undecodable: [], issues: [], result: log.result });
  });

  it('add no more than a hundred issues, but list every lost action', () => {
    // The issues stop at 100 while the list of losses goes on to 120, so only `undecodable` can be
    // used to count what was lost.
    const record = build(frameWith(PID_BATTLE_NEXT_TURN_NOT, [Array(120).fill(null)]));
    expect(record?.issues).toHaveLength(100);
    expect(record?.undecodable).toHaveLength(120);
  });
});
