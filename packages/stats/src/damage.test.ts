/*
 * Checks one skill hit against hand-worked numbers, then what each circumstance changes, the
 * element table and the chain hits. `damageOf` and `chain` both start from the shared `hit`, so
 * changing a field there shifts most expected values.
 */
import { describe, expect, test } from 'vitest';
import { attributeModifier, type ChainHit, computeDamage, type DamageInput } from './damage.ts';

const hit: DamageInput = {
  atk: 717,
  hp: 0,
  def: 0,
  spd: 0,
  critRate: 0.14,
  critDamage: 0.68,
  damageFactor: { atk: 9000, hp: 0, def: 0, spd: 0 },
  skillLevelDmgBonus: 0.2,
  targetDef: 300,
  defConst: 300,
};
const damageOf = (changes: Partial<DamageInput>) => computeDamage({ ...hit, ...changes });

test('a hit comes out to the digit', () => {
  // 717 * 0.9 * 1.85 * 0.5 = 596.9 before modifiers. Times 1.2 that is 716, times 1.88 for a crit
  // 1122, and times 0.7 when evaded 417.
  expect(damageOf({})).toMatchObject({
    hasDamage: true,
    nonCrit: { mid: 716, min: 680, max: 752 },
    crit: { mid: 1122, min: 1066, max: 1178 },
    evaded: { mid: 417, min: 396, max: 438 },
    critRate: 0.14,
    defReduction: 0.5,
  });
});

test('speed alone deals nothing, and any other hit at least 1', () => {
  const nothing = damageOf({ damageFactor: { atk: 0, hp: 0, def: 0, spd: 900 }, spd: 120 });
  expect(nothing).toMatchObject({ hasDamage: false, nonCrit: { mid: 0, min: 0, max: 0 } });
  expect(damageOf({ atk: 1, hitCount: 9 }).nonCrit).toEqual({ mid: 1, min: 1, max: 1 });
  // The modifier is 1 - 3 = -2 here, and the negative damage is still raised to 1.
  expect(damageOf({ skillLevelDmgBonus: -3 }).nonCrit).toEqual({ mid: 1, min: 1, max: 1 });
});

// Order and bounds matter here. A crit rate of 1.3 is capped to 1 before 0.4 comes off; the other
// way round it would be 0.9. A DEF constant of 0.5 would be cut to 0 and, with no DEF, leave a
// divisor of 0.
test.each<[string, Partial<DamageInput>, object]>([
  ['penetration undoes DEF', { defPen: 2 }, { defReduction: 0, nonCrit: { mid: 1432 } }],
  ['no DEF, no reduction', { targetDef: 0 }, { defReduction: 0, nonCrit: { mid: 1432 } }],
  [
    'a broken target takes more',
    { targetBroken: true },
    { breakdown: { damageDown: -0.15, evadedReduce: 0.35 } },
  ],
  ['reduction is capped', { extraDamageDown: 0.9 }, { breakdown: { damageDown: 0.5, evadedReduce: 0.5 } }],
  ['evasion counts below the cap', { critRate: 1.3, targetCritEvade: 0.4 }, { critRate: 0.6 }],
  ['hits share the damage', { hitCount: 4 }, { nonCrit: { mid: 179 } }],
  ['a part of a hit is one', { hitCount: 0.25 }, { nonCrit: { mid: 716 } }],
  ['a DEF constant of nothing is the usual one', { defConst: 0.5, targetDef: 0 }, { nonCrit: { mid: 1432 } }],
  ['the boost is capped', { boost: 1 }, { damageUp: 0.25 }],
])('%s', (_, changes, result) => {
  expect(damageOf(changes)).toMatchObject(result);
});

// Order and chaos beat each other, and the attacker's advantage is looked up first, so neither
// ever gets the penalty.
test.each([
  ['sun', 'star', 0.05],
  ['star', 'sun', -0.05],
  ['chaos', 'order', 0.05],
  ['order', 'chaos', 0.05],
  ['sun', 'order', 0],
  [undefined, 'sun', 0],
])('%s against %s: %d', (attacker, target, modifier) => {
  expect(attributeModifier(attacker, target)).toBe(modifier);
});

describe('chain hits', () => {
  const chain = (chainHit: ChainHit, changes: Partial<DamageInput> = {}) =>
    damageOf({ ...changes, chainHits: [chainHit] }).chains[0];

  test('true damage ignores everything but the shared part', () => {
    expect(chain({ trueDamage: 10.7, instances: -2, name: 'thorn' })).toEqual({
      name: 'thorn',
      trueDamage: 10.7,
      amount: 10,
      perHit: { mid: 10, min: 10, max: 10 },
      band: { mid: 10, min: 10, max: 10 },
      instances: 1,
      expected: 10,
      isTrue: true,
      dmgUp: 0,
      defReduction: 0,
      share: 0,
    });
    expect(chain({ trueDamage: 10 }, { chainDamageShare: 0.5 })?.amount).toBe(5);
  });

  test('damage from a stat meets the full DEF, whatever penetrates it', () => {
    // 717 * 0.2 * 1.85 * 1.2 = 318.3, cut off, and half of it.
    const result = chain({ statType: 'NST_ATK', rate: 2000, instances: 3, chance: 5000 }, { defPen: 1 });
    // Each instance is cut off before it is multiplied: 318 * 0.5 * 1.0499 = 166.9 gives 166, and
    // three make 498, not 500. The chance of 5000 halves only `expected`.
    expect(result).toMatchObject({
      snapshot: 318,
      perHit: { mid: 159, min: 151, max: 166 },
      band: { mid: 477, min: 453, max: 498 },
      expected: 238.5,
      stat: 717,
      levelBonus: 0.2,
      defReduction: 0.5,
    });
    // An unknown stat type counts as a stat of 0, so the hit does not land and misses the minimum
    // of 1.
    expect(chain({ statType: 'NST_LUCK', rate: 2000 })).toMatchObject({ amount: 0, stat: 0 });
  });
});
