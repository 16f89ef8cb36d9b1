/*
 * Checks the sheet stats of one catalog unit in the five modes, then the helpers beneath them.
 * `valuesOf` builds a full input from that unit and lets a test change single fields, so the
 * expected numbers hang on its defaults as well as on the catalog. The last tests call the helpers
 * directly.
 */
import { expect, test } from 'vitest';
import { computeCombatStats, starLinkJumpBonus, tacticalAnalysisBonus, ZERO_TRIPLE } from './combat-stats.ts';
import { floorDiv, quantInt, quantRate } from './exact-arithmetic.ts';
import { testCatalog } from './test-units.ts';
import type { CalculationMode, CombatStatsInput } from './types.ts';

const { characters, favorStatsPerLevel } = testCatalog();
const { stats, statPerLevel, resonances, passiveStatsByStar } = characters[1001]!;

const valuesOf = (mode: CalculationMode, changes: Partial<CombatStatsInput> = {}) =>
  computeCombatStats({
    stats,
    perLevel: statPerLevel,
    favorStatsPerLevel,
    resonances: resonances ?? [],
    passiveStatsByStar,
    ta: { champion: { atk: 50, hp: 0, def: 0 }, arcana: ZERO_TRIPLE, elements: {}, classes: {} },
    favor: 1,
    stars: 0,
    sigils: 0,
    facility: 0,
    mode,
    ...changes,
  });

// Ranked keeps the base whole but counts a tenth of growth and flat points, and no Tactical
// Analysis: (240 + 199) * 1.05 * 1.06 + 60 * 1.05 = 551.6, cut to 551.
test.each<[CalculationMode, number, number]>([
  // Level 1, and Tactical Analysis in full: 240 * 1.05 + 50.
  ['pve', 302, 15],
  ['ranked', 551, 132],
  // Level 1, and a twentieth of Tactical Analysis.
  ['strategy', 254, 15],
  // Level 200: 2230 * 1.05 * 1.06 + 600 * 1.05 + 50, and 1010 + 180.
  ['cosmo', 3161, 1190],
  ['flashpoint', 3161, 1190],
])('in mode %s ATK is %i and DEF %i', (mode, atk, def) => {
  expect(valuesOf(mode).values).toMatchObject({ atk, def });
});

test('a star beyond the passives takes the last one, and one below them the first', () => {
  const atkAt = (stars: number, passives = passiveStatsByStar) =>
    valuesOf('ranked', { stars, passiveStatsByStar: passives }).values.atk;
  expect([atkAt(9), atkAt(-1)]).toEqual([atkAt(3), atkAt(0)]);
  // An empty list clamps the index to -1, which finds no passive, so ATK loses its primary rate.
  expect(atkAt(3, [])).toBeLessThan(atkAt(0)!);
});

test('flat bonuses lose their fraction before they are scaled, and only in the exact value', () => {
  const { values, flat, modeFlat } = valuesOf('ranked', {
    extraFlat: { atk: 19.9, spd: 2.9, crit_rate: -9 },
  });
  // Speed takes no mode scale, so 2.9 counts as 2 in full.
  expect(values).toMatchObject({
    atk: valuesOf('ranked', { extraFlat: { atk: 19 } }).values.atk,
    spd: 102,
    crit_rate: 0,
  });
  expect(flat.atk).toBeCloseTo(630 + 19.9 + 50, 9);
  expect(modeFlat.atk).toBeCloseTo(63 + 1.99, 9);
});

test('Star Link jumps add up from level 220 on', () => {
  // At 260 the jumps of 220, 240 and 260 give 80 + 100 + 120.
  expect([200, 219, 220, 260, 500].map((level) => starLinkJumpBonus('atk', level))).toEqual([
    0, 0, 80, 300, 3300,
  ]);
  expect(starLinkJumpBonus('spd', 500)).toBe(0);
});

test('Tactical Analysis takes the entries of the unit’s element and class', () => {
  const one = { atk: 1, hp: 2, def: 3 };
  const ta = { champion: one, arcana: one, elements: { sun: one }, classes: { caster: one } };
  expect(tacticalAnalysisBonus(ta, 'sun', 'caster')).toEqual({ atk: 4, hp: 8, def: 12 });
  // Every object inherits `constructor`, so a lookup without the own-key check would add undefined
  // and give NaN.
  expect(tacticalAnalysisBonus(ta, 'constructor', undefined)).toEqual({ atk: 2, hp: 4, def: 6 });
});

test('halves go up, fractions are cut off, quotients go down', () => {
  expect([2.5e-6, -2.5e-6, Number.NaN, Infinity].map(quantRate)).toEqual([3n, -2n, 0n, 0n]);
  expect([12.9, -12.9, -Infinity].map(quantInt)).toEqual([12n, -12n, 0n]);
  // BigInt division alone cuts towards zero and would give -3 for -7 / 2.
  const quotients = [
    [7n, 2n],
    [-7n, 2n],
    [7n, -2n],
    [-7n, -2n],
    [-6n, 2n],
  ].map(([n, d]) => floorDiv(n!, d!));
  expect(quotients).toEqual([3n, -4n, -4n, 3n, -3n]);
});
