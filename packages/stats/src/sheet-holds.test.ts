/*
 * Checks that the sentences of a held sheet lead back to their codes, and that a conflict
 * overrides the sheet's own verdict. Fixed sentences are matched whole, whereas a contribution
 * sentence is split into prefix and key.
 */
import { expect, test } from 'vitest';
import {
  CONFLICT_HOLD,
  HOLD_CODES,
  holdCode,
  sheetHold,
  UNSUPPORTED_CONTRIBUTION_PREFIX,
} from './sheet-holds.ts';
import type { RankedSheet } from './types.ts';

test('every fixed sentence has a code of its own', () => {
  const entries = Object.entries(HOLD_CODES);
  // The sentences are the keys here, so two codes with the same sentence would leave fewer than 24
  // entries.
  expect(entries).toHaveLength(24);
  expect(entries.at(-1)).toEqual([CONFLICT_HOLD, 'conflict']);
  for (const [issue, code] of entries) expect(holdCode(issue)).toEqual({ code });
});

// A key has to stand between the prefix and the final period. The trailing space shows that a
// fixed sentence must match exactly.
test.each([
  [`${UNSUPPORTED_CONTRIBUTION_PREFIX}acc.`, { code: 'unsupported-contribution', key: 'acc' }],
  [`${UNSUPPORTED_CONTRIBUTION_PREFIX}.`, null],
  [`${UNSUPPORTED_CONTRIBUTION_PREFIX}acc`, null],
  [UNSUPPORTED_CONTRIBUTION_PREFIX, null],
  ['This is not a ranked match. ', null],
  ['constructor', null],
])('%j has the code %j', (issue, code) => {
  expect(holdCode(issue)).toEqual(code);
});

test('a conflict holds even a computed sheet, before its own issues', () => {
  // `sheetHold` reads no other fields than these two.
  const held = { result: null, issues: ['a', 'b'] } as unknown as RankedSheet;
  const computed = { result: {}, issues: [] } as unknown as RankedSheet;
  expect(sheetHold(held, false)).toEqual({ held: true, reasons: ['a', 'b'] });
  expect(sheetHold(held, true)).toEqual({ held: true, reasons: [CONFLICT_HOLD, 'a', 'b'] });
  expect(sheetHold(computed, false)).toEqual({ held: false, reasons: [] });
  expect(sheetHold(computed, true)).toEqual({ held: true, reasons: [CONFLICT_HOLD] });
});
