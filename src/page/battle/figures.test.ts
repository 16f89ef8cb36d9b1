/*
 * Pins how figures round and clamp at their limits, where a wrong text would mislead most.
 */
import { expect, test } from 'vitest';
import { bp, chancePct, pct, percent, rollPct } from './figures.ts';

test('a chance below 0.5% or above 99.5% reads otherwise than an impossible or a certain one', () => {
  const chances = [0, 1e-10, 0.004_999_9, 0.005, 0.5, 0.995, 0.996, 1 - 1e-10, 1];
  // The arrow function matters: a bare `map(chancePct)` would pass the index as `zero`.
  expect(chances.map((chance) => chancePct(chance))).toEqual([
    '–',
    '–',
    '<1%',
    '1%',
    '50%',
    '100%',
    '>99%',
    '100%',
    '100%',
  ]);
  expect(chancePct(0, '0%')).toBe('0%');
});

test('a speed roll carries the sign of the roll', () => {
  // 9996 and 10,004 both round to 0.0%, but the roll above 10,000 keeps its plus.
  expect([10_123, 9877, 10_000, 9996, 10_004].map(rollPct)).toEqual([
    '+1.2%',
    '−1.2%',
    '0.0%',
    '0.0%',
    '+0.0%',
  ]);
});

test('a share is never below 0% or above 100%, and 0 or a dash if the whole is 0', () => {
  expect([percent(50, 200), percent(300, 200), percent(-1, 200), percent(5, 0)]).toEqual([25, 100, 0, 0]);
  expect([pct(3, 4), pct(0, 0), bp(1250), bp(10_000)]).toEqual(['75%', '–', '12.5%', '100%']);
});
