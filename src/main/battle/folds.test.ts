import type { BuffEvent, HealRecord, SharedDamage } from '@orvane/engine';
import { describe, expect, it, test } from 'vitest';
import { foldBuffEvents, foldHeals, foldHits, forcedRolls, rollOf } from './folds.ts';
import { buff, hitOn, stateOf } from './test-fight.ts';

describe('the hits on one target', () => {
  it.each([
    [['NormalHit', 'Immune'], 'normal'],
    [['CriticalHit', 'NormalHit'], 'mixed'],
    [['Evade', 'Evade'], 'graze'],
    [['Immune'], 'immune'],
    [['CriticalHit', '9'], null],
    [[null], null],
  ])('with the outcomes %j are the roll %s', (outcomes, roll) => {
    expect(rollOf(outcomes)).toBe(roll);
  });

  it.each([
    [['damage-break', 'unknown', 'overkill'], 'unknown'],
    [['overkill', 'damage-break', null], 'damage-break'],
    [[null], null],
  ] as const)('prevented by %j were prevented by %s', (causes, cause) => {
    const [fold] = foldHits(causes.map((preventedBy) => hitOn(6, { preventedBy })));
    expect(fold).toMatchObject({ preventedBy: cause, roll: null, forced: [] });
  });

  it('add up, and so do the parts that others took', () => {
    const share = (unitId: number | null, changes: Partial<SharedDamage> = {}): SharedDamage => {
      const split = { hpLost: 30, absorbed: 10, prevented: 0, preventedBy: null };
      return { unitId, amount: 40, ...split, hpAfter: 5, died: false, ...changes };
    };
    const folds = foldHits([
      hitOn(6, { shared: share(7), hitChance: null }),
      hitOn(7, { targetHpAfter: 0 }),
      hitOn(6, { shared: share(null), hitChance: 8000, outcome: 'CriticalHit' }),
      hitOn(6, { shared: share(7, { hpAfter: 0, preventedBy: 'overkill' }), hitChance: 7000 }),
    ]);
    expect(folds).toMatchObject([
      { unitId: 6, hits: 3, crits: 1, damage: 300, hpLost: 300, died: false, hitChance: 8000 },
      { unitId: 7, hits: 1, died: true, shared: [] },
    ]);
    expect(folds[0]?.shared).toEqual([
      {
        unitId: 7,
        amount: 80,
        hpLost: 60,
        absorbed: 20,
        prevented: 0,
        preventedBy: 'overkill',
        died: true,
        hits: 2,
      },
      {
        unitId: null,
        amount: 40,
        hpLost: 30,
        absorbed: 10,
        prevented: 0,
        preventedBy: null,
        died: false,
        hits: 1,
      },
    ]);
  });
});

test('a buff forces a roll once for each of its flags, on the unit that must carry it', () => {
  const flags = new Map([
    [10, ['forceHit', 'forceCritical']],
    [11, ['forceEvade']],
  ]);
  const carrying = (unitId: number) =>
    [unitId, stateOf(unitId, { buffs: [10, 10, 11].map((id) => buff(id)) })] as const;
  const before = new Map([carrying(1), carrying(6)]);
  const hasFlag = (buffId: number, flag: string) => flags.get(buffId)?.includes(flag) ?? null;
  const rolled = { attackerUnitId: 1, before, hasFlag };
  expect(forcedRolls('attacker', 1, rolled)).toEqual([
    { kind: 'hit', buffId: 10, unitId: 1 },
    { kind: 'crit', buffId: 10, unitId: 1 },
  ]);
  expect(forcedRolls('target', 6, rolled)).toEqual([{ kind: 'evade', buffId: 11, unitId: 6 }]);
  expect(forcedRolls('target', 7, rolled)).toEqual([]);
});

test('heals are told by source and target, and their gain only while all of it is known', () => {
  const heal = (sourceUnitId: number | null, hpGained: number | null): HealRecord => {
    return { sourceUnitId, targetUnitId: 2, amount: 50, hpGained, targetHpAfter: 900, targetMaxHp: 1000 };
  };
  expect(foldHeals([heal(1, 50), heal(null, 20), heal(1, null), heal(null, 10)])).toEqual([
    { unitId: 2, sourceUnitId: 1, amount: 100, hpGained: null },
    { unitId: 2, sourceUnitId: null, amount: 100, hpGained: 30 },
  ]);
});

test('buff events are counted by unit, phase, event and buff; at a turn all are its end', () => {
  const event = (phase: string | null, level: number, name: string | null = 'ADD'): BuffEvent => {
    return { unitId: 6, phase, event: name, buffId: 10, level, life: 3 - level };
  };
  const events = [
    event('SKILL_START', 1),
    event('SKILL_END', 2),
    event('SKILL_START', 2),
    event(null, 1, null),
  ];
  const fold = { unitId: 6, buffId: 10, event: 'ADD' };
  expect(foldBuffEvents(events, false)).toEqual([
    { ...fold, phase: 'start', level: 2, life: 2, count: 2 },
    { ...fold, phase: 'end', level: 2, life: 1, count: 1 },
    { ...fold, phase: 'end', event: 'unknown', level: 1, life: 2, count: 1 },
  ]);
  expect(foldBuffEvents(events, true)).toMatchObject([{ phase: 'end', count: 3 }, { count: 1 }]);
});
