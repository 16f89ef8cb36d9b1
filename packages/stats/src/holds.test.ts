/*
 * Pins the wording of holds to their codes and release conditions, and the order in which
 * sheetHold lists reasons. Lookups are tried with near misses as well as with real sentences.
 */
import { expect, test } from 'vitest';
import {
  CONFLICT_HOLD,
  HOLD_CODES,
  holdCode,
  releaseCondition,
  sheetHold,
  UNSUPPORTED_CONTRIBUTION_PREFIX,
} from './holds.ts';
import type { RankedSheet } from './types.ts';

/**
 * Written out again because the module keeps both sentences to itself; rewording them there must
 * be repeated here.
 */
const UNKNOWN = 'No release condition is recorded for this hold yet; the sheet stays held.';
const UNSUPPORTED = 'Blocked until this contribution key is mapped to one of the eight sheet stats.';

test('every fixed sentence has a code and a release condition of its own', () => {
  const entries = Object.entries(HOLD_CODES);
  // Two holds with the same sentence would merge into one entry and make this 23.
  expect(entries).toHaveLength(24);
  expect(entries.at(-1)).toEqual([CONFLICT_HOLD, 'conflict']);
  for (const [issue, code] of entries) expect(holdCode(issue)).toEqual({ code });
  expect(new Set(entries.map(([issue]) => releaseCondition(issue))).size).toBe(24);
});

// One character decides: a missing full stop, an empty key or a trailing space loses the code.
// 'constructor' guards against finding a member that every plain object inherits.
test.each([
  [`${UNSUPPORTED_CONTRIBUTION_PREFIX}acc.`, { code: 'unsupported-contribution', key: 'acc' }, UNSUPPORTED],
  [`${UNSUPPORTED_CONTRIBUTION_PREFIX}.`, null, UNSUPPORTED],
  [`${UNSUPPORTED_CONTRIBUTION_PREFIX}acc`, null, UNSUPPORTED],
  [UNSUPPORTED_CONTRIBUTION_PREFIX, null, UNSUPPORTED],
  ['This is not a ranked match. ', null, UNKNOWN],
  ['constructor', null, UNKNOWN],
])('%j has the code %j', (issue, code, release) => {
  expect(holdCode(issue)).toEqual(code);
  expect(releaseCondition(issue)).toBe(release);
});

test('a conflict holds even a computed sheet, before its own issues', () => {
  // The casts suffice because sheetHold reads only result and issues.
  const held = { result: null, issues: ['a', 'b'] } as unknown as RankedSheet;
  const computed = { result: {}, issues: [] } as unknown as RankedSheet;
  expect(sheetHold(held, false)).toEqual({ held: true, reasons: ['a', 'b'] });
  expect(sheetHold(held, true)).toEqual({ held: true, reasons: [CONFLICT_HOLD, 'a', 'b'] });
  expect(sheetHold(computed, false)).toEqual({ held: false, reasons: [] });
  expect(sheetHold(computed, true)).toEqual({ held: true, reasons: [CONFLICT_HOLD] });
});
