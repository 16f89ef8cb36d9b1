/*
 * Checks how stacks lower six figures of a ranked sheet, and which code is given when they do not.
 * Some tests call `rotationPenalty` directly; others go through `rotationLayer`, which looks at
 * the list, the tier and then the sheet. The sheets are stubs with nothing but `result.values`,
 * which is all that the penalty reads of them.
 */
import { expect, test } from 'vitest';
import { rotationLayer, rotationPenalty } from './rotation-ban.ts';
import { rotationApplies, type TierTable, tierForRating } from './tier-table.ts';
import type { RankedSheet, StatRecord } from './types.ts';

const sheetWith = (values: StatRecord | null) => ({ result: values && { values } }) as unknown as RankedSheet;
const values = { atk: 1001, hp: 5000, def: 400, spd: 130, eff_rate: 0.35, eff_resist: 1.35 };

// ATK at 1 stack is 1001 × 9000 / 10000 = 900.9, floored to 900. The last two figures lose points
// instead: at 4 stacks 0.35 − 0.4 stops at 0, while 1.35 − 0.4 leaves 0.95.
test.each([
  [1, [900, 4500, 360, 117, 0.25, 1.25]],
  [4, [600, 3000, 240, 78, 0, 0.95]],
])('%i stacks lower the sheet', (level, adjusted) => {
  const penalty = rotationPenalty(sheetWith(values), level);
  expect(Object.values(penalty!.adjusted)).toEqual(adjusted);
  expect(penalty).toMatchObject({ level, stackRate: 0.1, totalRate: level * 0.1, baseline: values });
  expect(penalty!.figures.map(({ modifier }) => modifier)).toEqual(adjusted.map(() => -level / 10));
});

test('a penalty needs every figure and a whole number of stacks', () => {
  const { spd, ...others } = values;
  expect(rotationPenalty(sheetWith(others), 1)).toBeNull();
  // 130 / 0 is Infinity, which counts as a missing figure.
  expect(rotationPenalty(sheetWith({ ...others, spd: spd / 0 }), 1)).toBeNull();
  // The level is checked before the sheet is read, so 5 throws even with no result.
  expect(() => rotationPenalty(sheetWith(null), 5)).toThrow(
    new RangeError('Rotation ban level must be an integer 1..4, got 5'),
  );
});

// The first check that stops the penalty decides the code: without a rating, 5 stacks are still
// out of range and 0 stacks are still no stacks.
test.each<[number | null, number | null, StatRecord | null, string, RegExp]>([
  [null, 2000, values, 'list-not-observed', /not observed/],
  [5, null, values, 'level-out-of-range', /gives this unit 5 stacks, not a whole number from 0 to 4;/],
  [2.5, 2000, values, 'level-out-of-range', /2\.5/],
  [-1, 2000, values, 'level-out-of-range', /-1/],
  [0, null, values, 'no-stacks', /no penalty/],
  [2, null, values, 'no-rating', /No rating/],
  [3, 999, values, 'below-tier', /puts them in gold\.$/],
  [3, 1000, null, 'sheet-held', /is held/],
  [3, 1000, values, 'applies', /^$/],
])('%s stacks at a rating of %s (%#): %s', (level, rating, figures, code, reason) => {
  const layer = rotationLayer(sheetWith(figures), { level, rating, table: null });
  expect(layer).toMatchObject({ level, code, applies: code === 'applies', tier: tierForRating(rating) });
  expect(layer.reason).toMatch(reason);
  expect(layer.penalty?.level ?? null).toBe(code === 'applies' ? level : null);
});

test('the table decides where the penalty applies', () => {
  const table: TierTable = {
    source: '',
    brackets: [{ tier: 'gold', division: 1, scoreMin: 0, rotationBan: true }],
  };
  expect(rotationLayer(sheetWith(values), { level: 1, rating: 5, table }).applies).toBe(true);
  expect([rotationApplies('gold', table), rotationApplies('gold'), rotationApplies(null)]).toEqual([
    true,
    false,
    false,
  ]);
});
