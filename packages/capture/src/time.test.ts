import { expect, test } from 'vitest';
import { ticksBetween, ticksToIsoString, ticksToMilliseconds, ticksToWholeMilliseconds } from './time.ts';

test('a capture time is worded in whole milliseconds, never rounded up', () => {
  expect(ticksToIsoString(1_700_000_000_123_999n, 1_000_000)).toBe('2023-11-14T22:13:20.123Z');
  expect(ticksToIsoString(1_700_000_000_999_999_999n, 1_000_000_000)).toBe('2023-11-14T22:13:20.999Z');
  expect(ticksToIsoString(1_700_000_000n * 64n + 63n, 64)).toBe('2023-11-14T22:13:20.984Z');
  expect(ticksToMilliseconds(1_700_000_000_123_999n, 1_000_000)).toBe(1_700_000_000_123.999);
});

test('a damaged capture time never throws', () => {
  const last = '9999-12-31T23:59:59.999Z';
  expect(ticksToIsoString(2n ** 64n - 1n, 1_000_000)).toBe(last);
  expect(ticksToIsoString(2n ** 64n - 1n, 1)).toBe(last);
  expect(ticksToIsoString(2n ** 64n - 1n, 10 ** 127)).toBe('1970-01-01T00:00:00.000Z');
  expect(ticksToWholeMilliseconds(253_402_300_799_999n, 1000)).toBe(253_402_300_799_999);
  expect(ticksToIsoString(253_402_300_800_000n, 1000)).toBe(last);
});

test('a span between capture times is exact and signed', () => {
  const late = 1_700_000_000_000_000_001n;
  expect(ticksBetween(late - 5_000_000_001n, late, 1_000_000_000)).toBe(5.000000001);
  expect(ticksBetween(late, late - 1_000_000_000n, 1_000_000_000)).toBe(-1);
});
