/*
 * Compares a window with a plain array after random appends and restarts. The array is cut to the
 * capacity and emptied at each restart, so it holds just the bytes that the window must still
 * know.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { DeliveredWindow } from './delivered-window.ts';

test('the window tells the first byte that differs from the last ones, and forgets those long past', async () => {
  const capacity = 5000;
  const appended = fc.record({
    length: fc.integer({ min: 1, max: 4000 }),
    skip: fc.constantFrom(0, 0, 0, 0, 700),
  });
  const start = fc.constantFrom(0, 2 ** 32 - 3000, 2 ** 40 + 1);
  await fc.assert(
    fc.property(start, fc.array(appended, { minLength: 1, maxLength: 12, size: 'max' }), (first, steps) => {
      const window = new DeliveredWindow(capacity, first);
      let last: number[] = [];
      let end = first;
      for (const { length, skip } of steps) {
        if (skip > 0) {
          end += skip;
          last = [];
          window.restart(end);
        }
        // Each byte follows from its offset and differs from its neighbours, so a window that is
        // off by one position shows.
        const bytes = Uint8Array.from({ length }, (_, i) => ((end + i) * 13) & 0xff);
        last = [...last, ...bytes].slice(-capacity);
        window.append(bytes);
        end += length;
      }
      const from = end - last.length;
      const repeated = Uint8Array.from(last);
      expect(window.firstDifference(from, repeated)).toBe(-1);
      for (const at of [0, last.length >> 1, last.length - 1]) {
        repeated[at]! ^= 1;
        expect(window.firstDifference(from, repeated)).toBe(from + at);
        repeated[at]! ^= 1;
      }
      // No append exceeds the capacity, so at most 10000 bytes are held, and these two lie just
      // before them.
      expect(window.firstDifference(end - 2 * capacity - 2, Uint8Array.of(1, 2))).toBe(-1);
    }),
    { numRuns: 200 },
  );
});
