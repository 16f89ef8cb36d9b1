/*
 * Checks the totals and the luck statistics that are computed from a battle log, on small fights
 * built by hand. Helper functions make actions, hits, boards and buff events with plain defaults,
 * and a test overrides just what matters to it. The finished log goes to `summarizeBattle` or
 * `summarizeLuck`, sometimes with `buffPositive` to tell good buffs from bad. The helpers cast
 * partial objects to the full types, so the type checker does not report a field they leave out.
 * `toMatchObject` ignores properties that a test does not name, but an array must have exactly the
 * expected length.
 */
import { describe, expect, it } from 'vitest';
import type { TeamName } from '../types.ts';
import { summarizeLuck } from './luck.ts';
import { summarizeBattle } from './summary.ts';
import type {
  BattleAction,
  BattleLogRecord,
  BuffEvent,
  ChanceStats,
  HealRecord,
  HitRecord,
  SkillAction,
  TeamSnapshot,
} from './types.ts';

/**
 * Unit 1 is on Ateam and unit 5 on Bteam, and tests rely on these ids to tell friend from enemy.
 * `more` is spread last, so it can replace the mode or add Break Skills.
 */
function fight(actions: Partial<BattleAction>[], more: Partial<BattleLogRecord> = {}): BattleLogRecord {
  const units = [
    { unitId: 1, team: 'Ateam', templateId: 1001, maxHp: 1000 },
    { unitId: 5, team: 'Bteam', templateId: 1005, maxHp: 1000 },
  ];
  return { mode: 'pvp', units, breakSkills: [], actions, ...more } as BattleLogRecord;
}

/**
 * By default the target keeps 500 HP and loses none, so a hit neither kills nor counts as
 * effective damage unless a test says so. The chances and the damage roll are null, which stands
 * for values that are not known.
 */
function hit(attackerUnitId: number | null, targetUnitId: number, more: Partial<HitRecord> = {}): HitRecord {
  return {
    attackerUnitId,
    targetUnitId,
    outcome: 'NormalHit',
    damage: 0,
    targetHpAfter: 500,
    hpLost: 0,
    absorbed: 0,
    prevented: 0,
    shared: null,
    hitChance: null,
    critChance: null,
    damageRoll: null,
    ...more,
  } as HitRecord;
}

/**
 * Every skill gets the action id 9 and aims at unit 5 unless overridden; the guard test expects
 * that id in its result.
 */
function skill(actorUnitId: number, more: Partial<SkillAction> = {}): SkillAction {
  return {
    kind: 'skill',
    actionId: '9',
    actorUnitId,
    attackType: 'NormalAttack',
    skillId: 77,
    targetUnitId: 5,
    guard: null,
    breakSkill: false,
    hits: [],
    extraHits: [],
    heals: [],
    buffEvents: [],
    before: [],
    after: [],
    ...more,
  } as SkillAction;
}

function board(team: TeamName, hps: Record<number, number>, breakUnit?: number): TeamSnapshot {
  // Object keys are strings, so the ids are turned back into numbers to match those in the hits.
  const units = Object.entries(hps).map(([unitId, hp]) => ({ unitId: Number(unitId), hp, maxHp: 1000 }));
  const breakSkill = breakUnit === undefined ? null : { unitId: breakUnit };
  return { team, units, breakSkill } as unknown as TeamSnapshot;
}

/**
 * Unit 1 takes every turn made here. A null `number` is a turn whose number the log does not give.
 */
const turn = (number: number | null, more: Partial<BattleAction> = {}) =>
  ({ kind: 'turn', turn: number, unitId: 1, hits: [], heals: [], after: [], ...more }) as BattleAction;
const event = (unitId: number, name: string, buffId: number, life = 1) =>
  ({ unitId, event: name, buffId, life, phase: 'SKILL_END' }) as BuffEvent;
/** Buffs below 2000 are good, those below 3000 bad, the others unknown. */
const buffPositive = (buffId: number) => (buffId < 3000 ? buffId < 2000 : null);
/**
 * The 1200 damage splits into 1000 HP lost and 200 prevented, which the totals report as effective
 * damage and overkill.
 */
const kill = { damage: 1200, hpLost: 1000, prevented: 200, targetHpAfter: 0 };

describe('the totals of a fight', () => {
  it('are 0 without actions', () => {
    const breakSkills = [{ team: 'Ateam' as const, unitId: 90, templateId: 0, skillId: 0, level: 0 }];
    const summary = summarizeBattle(fight([], { breakSkills }));
    // HP at the start and at the end both fall back to the unit's `maxHp` when no action shows
    // another value.
    expect(summary.units).toMatchObject([{ hpStart: 1000, hpEnd: 1000, damage: 0 }, { unitId: 5 }]);
    // A skill id of 0 means none is known, so it is reported as null.
    expect(summary.breakSkills).toMatchObject([{ unitId: 90, skillId: null, uses: 0 }]);
    expect(summary).not.toHaveProperty('addedDamage');
  });

  it('follow a unit that falls, stands up again and falls once more', () => {
    const first = [turn(3), skill(1, { hits: [hit(1, 5, kill)] })];
    const [attacker, target] = summarizeBattle(fight(first)).units;
    expect(attacker).toMatchObject({
      damage: 1200,
      effective: 1000,
      overkill: 200,
      kills: 1,
      biggestHit: { damage: 1200, targetUnitId: 5, skillId: 77, turn: 3 },
    });
    expect(target).toMatchObject({ taken: 1000, falls: 1, down: true, fellOnTurn: 3, hpEnd: 0 });

    // The board after turn 4 shows unit 5 with 250 HP. That alone must undo the fall, as no heal
    // is recorded.
    const raised = [...first, turn(4, { after: [board('Bteam', { 5: 250 })] })];
    expect(summarizeBattle(fight(raised)).units[1]).toMatchObject({
      down: false,
      fellOnTurn: null,
      hpEnd: 250,
    });

    // The unnumbered turn follows turn 4, so it counts as turn 5, and the second fall is dated to
    // it.
    const again = [...raised, turn(null), skill(1, { hits: [hit(1, 5, kill)] })];
    expect(summarizeBattle(fight(again)).units[1]).toMatchObject({ falls: 2, fellOnTurn: 5 });
  });

  it("count a Break Skill's hits during its action and at the start of turns", () => {
    const heal = { sourceUnitId: null, targetUnitId: 1, hpGained: 30, targetHpAfter: 900 } as HealRecord;
    const actions = [
      skill(90, {
        breakSkill: true,
        hits: [hit(90, 5, { damage: 10 }), hit(null, 5, { damage: 20 })],
        heals: [heal],
      }),
      turn(null, { hits: [hit(90, 5, { damage: 5 }), hit(1, 5, { damage: 7, outcome: 'Evade' })] }),
    ];
    // The log lists no Break Skills, so the side of unit 90 is known just from the board of the
    // last turn.
    const summary = summarizeBattle(fight([...actions, turn(1, { after: [board('Bteam', {}, 90)] })]));
    // Damage is 10 + 20 + 5 = 35: the hit without an attacker counts because it happened during
    // the Break Skill's own action, and so does the heal without a source.
    expect(summary.breakSkills).toMatchObject([
      { team: 'Bteam', unitId: 90, skillId: 77, uses: 1, damage: 35, hits: 3, healing: 30 },
    ]);
    // The evaded hit for 7 at the start of a turn belongs to unit 1, as damage over time and as a
    // graze.
    expect(summary.units[0]).toMatchObject({
      damage: 7,
      dotDamage: 7,
      grazes: 1,
      healingReceived: 30,
      turns: 2,
    });
  });

  it('count heals of unknown amount, reactions, and effects by side', () => {
    const heals = [{ sourceUnitId: 1, targetUnitId: 2, hpGained: null, targetHpAfter: 5 } as HealRecord];
    const buffEvents = [
      event(5, 'ADD', 2001),
      event(5, 'ADD', 2001, 0),
      event(5, 'RESIST', 2001),
      event(5, 'ADD', 3001),
      event(1, 'ADD', 1001),
    ];
    const log = fight([skill(1, { attackType: 'CrossAttack', heals, buffEvents })]);
    const { units } = summarizeBattle(log, { buffPositive });
    expect(units[0]).toMatchObject({ skills: 0, reactions: 1, unknownHealsGiven: 1 });
    // Of the five events, one debuff landed and one was resisted. The one with life 0, the unknown
    // buff 3001 and the buff that unit 1 put on itself do not count.
    expect(units[0]).toMatchObject({ debuffsLanded: 1, debuffsResisted: 1, buffsGiven: 0 });
    // Unit 2 is not among the fight's units, so it is appended without a team when the heal names
    // it.
    expect(units[2]).toMatchObject({ unitId: 2, team: null, unknownHealsReceived: 1 });
    // Without `buffPositive` no effect can be called a debuff, so both counts stay 0.
    expect(summarizeBattle(log).units[0]).toMatchObject({ debuffsLanded: 0, debuffsResisted: 0 });
  });

  it('count damage that effects added for the side opposite the target', () => {
    const groups = [{ buffId: 44, hits: [hit(null, 5, kill), hit(null, 7, { damage: 5 })], after: [] }];
    const log = fight([{ kind: 'addDamage', groups, after: [] }], { mode: 'pve' });
    // Unit 5 is on Bteam, so its damage is credited to Ateam. The side of unit 7 is unknown, which
    // gives a separate entry with a null team.
    expect(summarizeBattle(log).addedDamage).toEqual([
      { team: 'Ateam', buffId: 44, damage: 1200, effective: 1000, overkill: 200, hits: 1, kills: 1 },
      { team: null, buffId: 44, damage: 5, effective: 0, overkill: 0, hits: 1, kills: 0 },
    ]);
    // A PvE fight without added damage has an empty list, whereas the PvP fight above has no such
    // property at all.
    expect(summarizeBattle(fight([], { mode: 'pve' })).addedDamage).toEqual([]);
  });
});

describe('luck', () => {
  const outcomes = (target: number, ...names: string[]) =>
    names.map((outcome) => hit(1, target, { outcome }));

  it('reads all hits on one target as one roll', () => {
    const hits = [
      ...outcomes(5, 'NormalHit', 'CriticalHit'),
      ...outcomes(6, 'CriticalHit', 'Evade'),
      ...outcomes(7, 'Immune', 'Immune'),
      ...outcomes(8, 'NormalHit', 'Odd'),
      hit(1, 9, { hitChance: 10000, critChance: 2000, damageRoll: 0.98 }),
    ];
    const luck = summarizeLuck(fight([skill(1, { hits })]));
    // Targets 5 and 6 have differing outcomes and make the two mixed pairs; `Odd` on target 8
    // makes the unknown one.
    expect(luck).toMatchObject({ mixedPairs: 2, unknownOutcomePairs: 1 });
    // Target 5 counts as a crit although one of its hits was normal, and target 6 as a graze
    // although one was critical. The hit chance of 10000 on target 9 does not enter the mean,
    // which therefore stays null.
    expect(luck.teams[0]).toMatchObject({
      rolls: 3,
      critRolls: 2,
      crits: 1,
      meanCritChance: 2000,
      grazeRolls: 1,
      grazes: 1,
      meanHitChance: null,
      damageRolls: 1,
      meanDamageRoll: 0.98,
    });
    expect(luck.events.map(({ kind, unitId }) => [kind, unitId])).toEqual([
      ['crit', 5],
      ['graze', 6],
    ]);
  });

  it('lists the rolls of a Break Skill without counting them', () => {
    const hits = [hit(90, 5, { outcome: 'CriticalHit', critChance: 100, damageRoll: 1.01 })];
    const breakSkills = [{ team: 'Bteam' as const, unitId: 90, templateId: 0, skillId: 1, level: 1 }];
    const buffEvents = [event(1, 'ADD', 2001), event(1, 'RESIST', 2001), event(5, 'ADD', 2001)];
    const use = skill(90, { breakSkill: true, hits, buffEvents });
    const luck = summarizeLuck(fight([use], { breakSkills }), { buffPositive });
    expect(luck.events.map((one) => one.kind)).toEqual(['breakSkill', 'crit', 'resist']);
    // The debuff that landed and the one resisted are both on unit 1, an enemy of unit 90. The
    // event on unit 5 is left out, since that unit is on the Break Skill's own side.
    expect(luck.teams[1]).toMatchObject({
      rolls: 0,
      damageRolls: 1,
      breakSkillUses: 1,
      breakSkillEffectsLanded: 1,
      breakSkillEffectsResisted: 1,
      effectsLanded: 0,
    });
  });

  it("computes a guard's chance against the attacker", () => {
    const state = (unitId: number, chances: Partial<ChanceStats>) => ({ unitId, chances });
    const guarded = (guardIgnore: number) => {
      const units = [state(1, { guardIgnore }), state(6, { guard: 3000 })];
      const before = [{ team: 'Bteam', units, breakSkill: null }] as unknown as TeamSnapshot[];
      const guard = { pickedUnitId: 5, guardUnitId: 6 };
      return summarizeLuck(fight([skill(1, { guard, before, attackType: 'RevengeAttack' })]));
    };
    const luck = guarded(1000);
    const roll = { actionId: '9', attackerUnitId: 1, pickedUnitId: 5, guardUnitId: 6, chance: 2000 };
    // The chance is the guard's 3000 less the attacker's 1000. Both states sit on a Bteam board,
    // yet unit 1 still counts for Ateam, and the same roll appears for both teams.
    expect(luck.teams[0]).toMatchObject({ guardsAgainst: [roll], guardsMade: [], counterattacks: 1 });
    expect(luck.teams[1].guardsMade).toEqual([roll]);
    expect(luck.events.map((one) => one.kind)).toEqual(['counter', 'guard']);
    // An ignore value of 5000 exceeds the guard's 3000, and the chance stops at 0 instead of going
    // negative.
    expect(guarded(5000).teams[0].guardsAgainst[0]?.chance).toBe(0);
  });

  it('counts debuffs on enemies, and effects that the catalog does not know', () => {
    const buffEvents = [
      event(5, 'ADD', 3001),
      event(5, 'ADD', 2001),
      event(5, 'EVADE', 2001),
      event(5, 'RESIST', 2001),
      event(2, 'RESIST', 2001),
      event(1, 'RESIST', 2001),
    ];
    const luck = summarizeLuck(fight([skill(1, { buffEvents })]), { buffPositive });
    expect(luck.teams[0]).toMatchObject({
      effectsUnknown: 1,
      effectsLanded: 1,
      effectsEvaded: 1,
      effectsResisted: 2,
    });
    // Two resists are counted but one is listed, so the number of events cannot stand in for the
    // count.
    expect(luck.events.map(({ kind, buffId }) => [kind, buffId])).toEqual([
      ['evade', 2001],
      ['resist', 2001],
    ]);
  });

  it('lists the events of a unit without a known team, but counts them for no team', () => {
    const luck = summarizeLuck(fight([skill(44, { hits: outcomes(5, 'CriticalHit') })]));
    expect(luck.events).toMatchObject([{ kind: 'crit', team: null }]);
    // Unit 44 belongs to no known team, so its crit must not slip into either side's numbers.
    expect(luck.teams.map((team) => team.rolls + team.crits)).toEqual([0, 0]);
  });
});
