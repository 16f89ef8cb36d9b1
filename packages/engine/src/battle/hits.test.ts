/*
 * Builds decoded records by hand and checks what the hit and heal readers make of them: how damage
 * is divided, which terms leave a rest, which contradictions are reported and what is counted. In
 * a record, a value's position tells what it is, so the helpers must fill the positions that the
 * readers look up. A fresh context is made before every test. Readings change that context,
 * because the state in which a hit or heal leaves a unit is what the next one is compared with, so
 * their order within a test matters.
 */
import { type Decoded, orderedValues } from '@orvane/capture';
import { beforeEach, describe, expect, it } from 'vitest';
import { member, testObjects } from '../test-objects.ts';
import {
  type HitContext,
  hitCounters,
  readAll,
  readBreakdown,
  readHeal,
  readHit,
  splitDamage,
} from './hits.ts';
import { labeller } from './snapshots.ts';
import type { UnitState } from './types.ts';

const { schema, sparse } = testObjects();

let context: HitContext;
beforeEach(() => {
  const issues: string[] = [];
  context = {
    schema,
    issues,
    issueTopics: new Map(),
    label: labeller(issues),
    // Positions 4 and 5 match the vector that `unit` builds: four fixed values, then the two
    // chances. An empty vector gives null, and the hit then has no critical chance.
    chances: (vector) => (vector.length > 0 ? ({ crit: vector[4], critResist: vector[5] } as never) : null),
    tracked: new Map(),
    counters: hitCounters(),
    defConstant: 300,
  };
});

interface Body {
  hp: number;
  slot?: number;
  buffs?: Decoded[];
  chances?: [crit: number, resist: number];
  /**
   * Set apart from `hp`, because a hit takes `targetDied` from the play state and not from HP of
   * 0.
   */
  dead?: boolean;
}

function unit(id: number, { hp, slot, buffs = [], chances, dead = false }: Body): Decoded {
  const vector = chances ? [1000, 100, 0, 0, ...chances] : [];
  return sparse(20, {
    0: member(dead ? 2 : 1, dead ? 'NUPS_DIE' : 'NUPS_PLAY'),
    1: id,
    3: 1000,
    4: hp,
    11: slot === undefined ? null : member(slot, null),
    14: buffs,
    17: sparse(1, { 0: vector }),
  });
}

/**
 * Damage terms, each with the position of its field. They add up: 1000 less 25%, plus 20%, with a roll of 0.95, gives
 * 855.
 */
const CHAIN = {
  base: [24, 500],
  scale: [25, 2],
  subtotal: [26, 1000],
  element: [29, 0],
  elementAdvantage: [30, false],
  genericUp: [32, 0.2],
  counterSlot: [33, true],
  targetElementUp: [36, 0],
  critBonus: [38, 0],
  upSum: [41, 0.2 + 0.1],
  targetDef: [42, 100],
  defRatio: [44, 0.25],
  defReduction: [45, 0.25],
  penetration: [46, 0],
  genericDown: [48, 0.1],
  trueDamage: [56, false],
  downSum: [57, 0.1],
  afterDef: [58, 750],
  afterModifiers: [59, 900],
  teamCorrection: [60, 1],
  roll: [61, 0.95],
  maxHpCap: [62, 0],
  accuracy: [66, 9000],
  evasion: [67, 500],
} satisfies Record<string, [position: number, value: Decoded]>;

type Terms = Partial<Record<keyof typeof CHAIN, Decoded>>;

/**
 * `more` is spread last, so a test can replace a default such as the shared amount of 0 at
 * position 12. With that 0 and no unit at position 4, a hit does not count as shared.
 */
function hit(target: Decoded, damage: number, more: Record<number, Decoded> = {}): Decoded {
  return sparse(13, { 0: 2, 3: target, 6: damage, 9: member(0, 'NormalHit'), 12: 0, ...more });
}

function chain(changes: Terms = {}): Decoded {
  // The `in` check lets a test set a term to null. A fallback with `??` would put the default
  // back, and the case of a missing roll could not be built.
  const terms = Object.entries(CHAIN).map(([name, [position, value]]) => [
    position,
    name in changes ? changes[name as keyof Terms] : value,
  ]);
  // A length of 68 takes in accuracy and evasion at 66 and 67, which the hit chance needs. The
  // breakdown alone is content with 63 fields.
  return sparse(68, Object.fromEntries(terms));
}

/**
 * Looks up `context` at the time of the call, so it uses the one that was made for the running
 * test.
 */
const read = (record: Decoded) => readHit(record, context, 'Action 9 (DoSkill)', true);

describe('where the damage goes', () => {
  // The cast is enough because splitDamage reads only the HP, the barrier and the buff ids of the
  // state after the hit.
  const after = (hp: number, buffId = 0) => ({ hp, barrier: 0, buffs: [{ buffId }] }) as UnitState;
  const before = { hp: 300, barrier: 0, damageBreak: false };

  // Every row is a hit of 500. In the first, 300 HP are lost and 200 prevented, which is overkill
  // as the unit ends at 0. The damage-break buff counts if it was there before or after the hit.
  // With a barrier, 300 + 200 accounts for everything. A loss of 600 HP is more than the damage,
  // so it is unexplained although nothing was prevented.
  it.each([
    [after(0), before, { hpLost: 300, prevented: 200, preventedBy: 'overkill', unexplained: false }],
    [after(100, 1045), before, { hpLost: 200, prevented: 300, preventedBy: 'damage-break' }],
    [after(100), { ...before, damageBreak: true }, { preventedBy: 'damage-break', unexplained: false }],
    [after(100), before, { preventedBy: 'unknown', unexplained: true }],
    [after(0), { ...before, barrier: 200 }, { hpLost: 300, absorbed: 200, preventedBy: null }],
    [after(0), { ...before, hp: 600 }, { hpLost: 600, prevented: 0, unexplained: true }],
    [after(0), undefined, { hpLost: 0, absorbed: 0, prevented: 0, unexplained: false }],
  ])('is split by comparing the target with its state before the hit (%#)', (state, seen, split) => {
    expect(splitDamage(500, seen, state)).toMatchObject(split);
  });
});

describe('the terms of a hit', () => {
  const terms = (changes?: Terms) => orderedValues(chain(changes), schema);

  it('leave no rest when they add up', () => {
    // The rests are 1000 - 500 × 2, then 0.3 less the generic 0.2 and the counter-slot 0.1, then
    // 0.1 - 0.1. K stays 300 because 100 / (100 + 300) is the given ratio of 0.25.
    expect(readBreakdown(terms(), 'NormalHit', 855, 300)).toMatchObject({
      subtotalOther: 0,
      upOther: 0,
      downOther: 0,
      defConstant: 300,
      identitiesHold: true,
    });
    // The damage must equal the truncated product exactly, so one point more already fails.
    expect(readBreakdown(terms(), 'NormalHit', 856, 300)?.identitiesHold).toBe(false);
    expect(readBreakdown(terms({ roll: null }), 'NormalHit', 855, 300)?.identitiesHold).toBe(false);
    expect(readBreakdown(terms().slice(0, 62), 'NormalHit', 855, 300)).toBeNull();
  });

  // K is DEF / ratio - DEF, so 600 / 0.6 - 600 gives 400. A ratio of 0 or 1, or a DEF of 0, yields
  // no K, and the expected 300 is kept.
  it.each([
    [600, 0.6, 400],
    [600, 0, 300],
    [600, 1, 300],
    [0, 0.5, 300],
  ])('give the K of DEF %i with a ratio of %f', (def, ratio, k) => {
    const breakdown = readBreakdown(terms({ targetDef: def, defRatio: ratio }), 'NormalHit', 855, 300);
    expect(breakdown?.defConstant).toBe(k);
  });

  it('leave a rest when they lower the damage of a graze by less than half', () => {
    // A graze's 0.5 plus the generic 0.1 is capped at 0.5. The terms have a sum of only 0.1, so
    // 0.1 - 0.5 leaves -0.4.
    const breakdown = readBreakdown(terms(), 'Evade', 855, 300);
    expect(breakdown).toMatchObject({ grazeDown: 0.5, downOther: -0.4 });
  });
});

describe('a hit', () => {
  it('has its chances, and its damage roll with four decimals', () => {
    const attacker = unit(1, { hp: 500, slot: 2, chances: [12000, 0] });
    const target = unit(5, { hp: 145, slot: 2, chances: [0, 2500] });
    context.tracked.set(5, { hp: 1000, barrier: 0, damageBreak: false });
    // 900 × 0.9692 is 872.28, truncated to 872. The target falls from 1000 to 145, so 855 are lost
    // and 17 prevented. The hit chance is 9000 - 500 + 1. The critical chance of 12000 is capped
    // at 10000 before the resistance of 2500 comes off. Only `damageRoll` is rounded; the
    // breakdown keeps the double as it came.
    expect(
      read(hit(target, 872, { 2: attacker, 5: chain({ roll: 0.9692000000000001 }), 10: 0 })),
    ).toMatchObject({
      hitIndex: 2,
      attackerUnitId: 1,
      hpLost: 855,
      prevented: 17,
      damageRoll: 0.9692,
      hitChance: 8501,
      critChance: 7500,
      targetTeamHpAfter: null,
      shared: null,
      breakdown: { roll: 0.9692000000000001, identitiesHold: true },
    });
    expect(context.issues).toEqual([]);
    // The attacker's state is stored as well, so a later hit on unit 1 is measured from 500 HP.
    expect(context.tracked.get(1)).toEqual({ hp: 500, barrier: 0, damageBreak: false });
    expect(readHit(hit(target, 855), context, '', false)).toMatchObject({
      hitChance: null,
      critChance: null,
    });
  });

  it.each([
    [{ element: 0.05 }, 'the element-advantage flag is false with an element term of 0.05'],
    [{ elementAdvantage: true }, 'the element-advantage flag is true with an element term of 0'],
    [
      { counterSlot: false },
      "the counter-slot flag is false with the attacker on slot 2 and the target's last slot 2",
    ],
    [
      { roll: null },
      "the combat context's damage identities do not hold (after DEF 750 from a subtotal of 1000 less 0.25 of it; after modifiers 900 from 750 with up 0.30000000000000004 and down 0.1; no roll in the context to close the chain on)",
    ],
  ])('reports a contradiction in its combat context (%#)', (terms, issue) => {
    // Both units need a used slot, or the counter-slot flag is not checked. A changed element term
    // leaves the sum of the increases as it was, so the identities still hold and the flag is the
    // only issue.
    const [attacker, target] = [unit(1, { hp: 5, slot: 2 }), unit(5, { hp: 145, slot: 2 })];
    read(hit(target, 855, { 2: attacker, 5: chain(terms) }));
    expect(context.issues).toEqual([`Action 9 (DoSkill): hit 2 on unit 5: ${issue}`]);
  });

  it('counts wrong ratios and non-finite terms, and keeps the first case of each', () => {
    const target = unit(5, { hp: 145 });
    read(hit(target, 855, { 5: chain({ targetDef: 600, defRatio: 0.6 }) }));
    // A non-finite term means that no breakdown is read, so this hit adds nothing to the two ratio
    // tallies, which stay at 1.
    read(hit(target, 855, { 5: chain({ defRatio: 'NaN', roll: '-Infinity' }) }));
    const where = 'Action 9 (DoSkill): hit 2 on unit 5';
    expect(context.counters).toMatchObject({
      defRatioOff: { count: 1, first: `${where}, DEF 600 with a ratio of 0.6, which gives K 400` },
      defReductionOff: {
        count: 1,
        first: `${where}, a reduction of 0.25 from a ratio of 0.6 and a penetration of 0`,
      },
      nonFiniteContexts: { count: 1, first: `${where}, f44 NaN, f61 -Infinity` },
    });
  });

  it('shares damage with another unit, also one that cannot be read', () => {
    const target = unit(5, { hp: 900 });
    // Unit 6 needs a known state for its share to be divided: of the 140, it loses its last 100 HP
    // and the other 40 are overkill.
    context.tracked.set(6, { hp: 100, barrier: 0, damageBreak: false });
    const ward = unit(6, { hp: 0, dead: true });
    expect(read(hit(target, 60, { 4: ward, 12: 140 }))?.shared).toEqual({
      unitId: 6,
      amount: 140,
      hpLost: 100,
      absorbed: 0,
      prevented: 40,
      preventedBy: 'overkill',
      hpAfter: 0,
      died: true,
    });
    // A unit in the record makes the hit shared even if it cannot be read and the amount is 0.
    // Nothing is unexplained then, as there is no damage to account for.
    expect(read(hit(target, 0, { 4: sparse(3, {}) }))?.shared).toMatchObject({
      unitId: null,
      hpAfter: null,
    });
    expect(context.counters).toMatchObject({ shared: 2, unexplained: 0 });
    // Now 40 damage went to a unit that nobody can name, which counts as unexplained.
    read(hit(target, 0, { 4: sparse(3, {}), 12: 40 }));
    expect(context.counters).toMatchObject({ shared: 3, unexplained: 1 });
  });
});

it('the HP that a heal restored are known only if the unit was seen before', () => {
  const heal = sparse(4, { 2: unit(5, { hp: 400 }), 3: 300 });
  expect(readHeal(heal, context)).toMatchObject({ sourceUnitId: null, amount: 300, hpGained: null });
  // The first reading has stored 400 HP for unit 5, so without this line the second would find a
  // gain of 0. From 250 to 400 is 150, although the heal's amount is 300.
  context.tracked.set(5, { hp: 250, barrier: 0, damageBreak: false });
  expect(readHeal(heal, context)).toMatchObject({ hpGained: 150, targetHpAfter: 400, targetMaxHp: 1000 });
});

it('reports which entries of a list could not be read', () => {
  const lost: string[] = [];
  const entries = [null, sparse(13, {}), hit(unit(5, { hp: 1 }), 1)];
  // The reported index is the place in the whole list, not among the entries that could be read.
  expect(readAll(entries, read, (index, reason) => lost.push(`${index} ${reason}`))).toHaveLength(1);
  expect(lost).toEqual(['0 is null', '1 has no readable target state']);
});
