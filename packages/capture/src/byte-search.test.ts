/*
 * Checks that a search passes over incomplete matches, as at 1 and 6.
 */
import { expect, test } from 'vitest';
import { indexOfBytes } from './byte-search.ts';

test('a pattern is found only where it stands whole', () => {
  const bytes = Uint8Array.of(1, 1, 2, 1, 2, 3, 1, 2);
  const pattern = Uint8Array.of(1, 2, 3);
  expect([0, 3, 4].map((from) => indexOfBytes(bytes, pattern, from))).toEqual([3, 3, -1]);
  // The array has 8 bytes, so an empty pattern still fits at 8.
  expect([0, 8, 9].map((from) => indexOfBytes(bytes, new Uint8Array(0), from))).toEqual([0, 8, -1]);
});
