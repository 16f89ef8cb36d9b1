/*
 * Checks the built-in tier table, the lookup of a rating in it, and the reading of tables supplied
 * in other forms. The lookup takes the last bracket whose floor the rating reaches, so it relies
 * on ascending floors, both in the built-in table and in what `tierTableFrom` returns.
 */
import { expect, test } from 'vitest';
import { RANKED_TIER_TABLE, tierForRating, tierLabel, tierTableFrom } from './tier-table.ts';

test('the built-in table has 25 brackets', () => {
  const { brackets } = RANKED_TIER_TABLE;
  expect(brackets).toHaveLength(25);
  expect(brackets.map(({ scoreMin }) => scoreMin)).toEqual(
    brackets.map(({ scoreMin }) => scoreMin).sort((a, b) => a - b),
  );
  expect(brackets.find(({ rotationBan }) => rotationBan)?.scoreMin).toBe(1000);
});

// 149 reaches 100, the fifth of Bronze's six floors, but not 150, hence division 6 - 4 = 2. A
// rating below all floors gets the first bracket.
test.each([
  [-5, 'Bronze VI'],
  [149, 'Bronze II'],
  [999, 'Gold I'],
  [1000, 'Platinum III'],
  [3999.5, 'Grandmaster I'],
  [100_000, 'Eternium'],
  [null, null],
  [Number.NaN, null],
  [Infinity, null],
])('a rating of %s is in %s', (rating, label) => {
  const tier = tierForRating(rating);
  expect(tier && tierLabel(tier)).toBe(label);
});

test('a division without a numeral keeps its number, and a table without brackets has no tier', () => {
  expect(tierLabel({ tier: 'bronze', division: 7, scoreMin: 0, rotationBan: false })).toBe('Bronze 7');
  expect(tierForRating(1, { source: '', brackets: [] })).toBeNull();
});

test('a table is read from rows of other names, in any order', () => {
  const row = { TierType: 'TT_GRAND_MASTER', TierNumber: 1, TierScoreMin: 3800 };
  // The row carries no ban flag, so the tier decides it. The explicit false further down wins over
  // that rule.
  const bracket = { tier: 'grandmaster', division: 1, scoreMin: 3800, rotationBan: true };
  expect(tierTableFrom({ tiers: [row] })).toEqual({
    source: 'caller-supplied tier rows (RotationBan flags derived from the Platinum rule)',
    brackets: [bracket],
  });
  expect(tierTableFrom([{ ...row, RotationBan: false }], 'here')).toEqual({
    source: 'here',
    brackets: [{ ...bracket, rotationBan: false }],
  });
  const rows = RANKED_TIER_TABLE.brackets.toReversed();
  expect(tierTableFrom(rows)?.brackets).toEqual(RANKED_TIER_TABLE.brackets);
});

/**
 * Usable as it stands, so each case below fails through what it changes or adds. With `brackets:
 * null`, the key is present and gets taken, so `tiers` is not tried.
 */
const row = { tier: 'gold', division: 1, scoreMin: 800 };
test.each([
  [[]],
  [{ list: [row] }],
  [{ brackets: null, tiers: [row] }],
  [[row, null]],
  [[row, { ...row, division: 2 }]],
  [[{ ...row, division: 0 }]],
  [[{ ...row, scoreMin: -1 }]],
  [[{ ...row, scoreMin: 0.5 }]],
  [[{ ...row, rotationBan: 'true' }]],
  [[{ ...row, tier: 'iron' }]],
  [[{ ...row, tier: 4 }]],
])('%j is no tier table', (rows) => {
  expect(tierTableFrom(rows)).toBeNull();
});
