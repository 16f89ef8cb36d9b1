import { expect, test } from 'vitest';
import { isCalendarInstant } from './calendar-instant.ts';

test('an instant is one that exists, in UTC and to the second or finer', () => {
  const seconds = '2025-03-01T10:00:00';
  expect(['Z', '.5Z', '.12Z', '.123Z'].filter((end) => !isCalendarInstant(seconds + end))).toEqual([]);
  const refused = [
    '2025-02-30T00:00:00Z',
    '2025-03-01T24:00:00Z',
    '2025-03-01T10:00Z',
    '2025-03-01T10:00:00.1234Z',
    '2025-03-01T10:00:00+00:00',
    '2025-03-01T10:00:00z',
    'in 5',
    '',
  ];
  expect(refused.filter(isCalendarInstant)).toEqual([]);
});
