/*
 * Pins the weekly settlement window, its headline and its hours text to fixed UTC instants around
 * one Sunday, 4 October 2026.
 */
import { expect, test } from 'vitest';
import { DAY, HOUR } from '../kit/formatters.ts';
import { settlementHours, settlementText, settlementWindow } from './settlement.ts';

// The start belongs to the window and the end does not: 14:00:00 is active with 0 left to wait,
// while 19:00:00 already gives next Sunday, 7 * 24 - 5 = 163 hours ahead.
test.each([
  ['2026-10-03T12:30:00Z', 25.5 * HOUR, false, 'Settlement in 1 d 1 h'],
  ['2026-10-04T10:00:00Z', 4 * HOUR, false, 'Settlement in 4 h 0 min'],
  ['2026-10-04T13:59:30Z', 30_000, false, 'Settlement in under a minute'],
  ['2026-10-04T14:00:00Z', 0, true, 'Settling now, ends in 5 h 0 min'],
  ['2026-10-04T18:59:59Z', -5 * HOUR + 1000, true, 'Settling now, ends in under a minute'],
  ['2026-10-04T19:00:00Z', 163 * HOUR, false, 'Settlement in 6 d 19 h'],
  ['2026-10-05T00:00:00Z', 6 * DAY + 14 * HOUR, false, 'Settlement in 6 d 14 h'],
])('the settlement as seen at %s', (iso, startsIn, active, headline) => {
  const now = Date.parse(iso);
  const window = settlementWindow(now);
  expect(window).toEqual({ start: now + startsIn, end: now + startsIn + 5 * HOUR, active });
  expect(settlementText(now).headline).toBe(headline);
});

test('the settlement hours are told in UTC', () => {
  expect(settlementHours()).toBe('Sunday 14:00–19:00 UTC');
});
