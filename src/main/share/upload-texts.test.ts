/*
 * Holds the two text helpers of uploads to their rules: scrubbing takes out long hex and digit
 * runs, and a wait becomes whole minutes.
 */
import { expect, test } from 'vitest';
import { scrub, waitMessage } from './upload-texts.ts';

// The year stays, since a run of digits goes from ten on.
test('errors are told without what names a bundle or a match', () => {
  expect(scrub(`${'aB'.repeat(32)}.json of 7699568973683097607 in 2026`)).toBe('….json of … in 2026');
  expect(scrub('x'.repeat(200))).toHaveLength(160);
});

test('a wait is told in whole minutes', () => {
  const minutes = [1, 60_000, 60_001, 3_600_000].map((ms) => waitMessage(ms).params?.n);
  expect(minutes).toEqual([1, 1, 2, 60]);
});
