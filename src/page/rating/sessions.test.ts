import type { RatingPoint, TierMark } from '@orvane/shared';
import { describe, expect, it, test } from 'vitest';
import { DAY, HOUR, MINUTE } from '../kit/formatters.ts';
import {
  ladderPosition,
  ratingSessions,
  sessionWhen,
  settlementHours,
  settlementText,
  settlementWindow,
  tierParts,
  timedPoints,
} from './sessions.ts';

const mark = (key: string, scoreMin: number): TierMark => ({ key, scoreMin, label: key, rotationBan: false });

describe('the ladder', () => {
  const tiers = [
    mark('platinum-2', 1200),
    mark('gold-1', 800),
    mark('platinum-3', 1000),
    mark('eternium', 1500),
  ];

  it('reads a tier key from its end', () => {
    expect(
      ['grandMaster-5', 'a-b-12', 'eternium', '-5'].map((key) => Object.values(tierParts({ key }))),
    ).toEqual([
      ['grandMaster', 5],
      ['a-b', 12],
      ['eternium', null],
      ['-5', null],
    ]);
  });

  it('places a rating in its bracket and tells what the next one is', () => {
    expect(ladderPosition(950, tiers)).toMatchObject({
      current: { key: 'gold-1' },
      division: 1,
      aboveFloor: 150,
      next: { key: 'platinum-3' },
      toNext: 50,
      nextKind: 'tier',
    });
    expect(ladderPosition(1000, tiers)).toMatchObject({ aboveFloor: 0, toNext: 200, nextKind: 'division' });
    expect(ladderPosition(1300, tiers)).toMatchObject({ toNext: 200, nextKind: null });
    expect(ladderPosition(1600, tiers)).toMatchObject({ next: null, toNext: null, nextKind: null });
    expect(ladderPosition(500, tiers)).toMatchObject({ current: { key: 'gold-1' }, aboveFloor: -300 });
    expect(ladderPosition(800, [...tiers, mark('gold-0', 800)])?.current.key).toBe('gold-0');
  });

  it('has no place without a rating or a table', () => {
    expect([ladderPosition(Number.NaN, tiers), ladderPosition(950, [])]).toEqual([null, null]);
  });
});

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

const START = Date.parse('2026-10-01T12:00:00Z');
function point(
  minute: number,
  rating: number,
  matchId: string | null = null,
  selfWon: boolean | null = null,
): RatingPoint {
  const observedAt = new Date(START + minute * MINUTE).toISOString();
  return { observedAt, rating, matchId, selfWon, source: 'wire' };
}

test('the chart draws changes and results, in the order of time', () => {
  const timed = timedPoints([
    point(9, 110, 'b', true),
    point(0, 100),
    point(1, 100),
    point(2, 100, 'a'),
    point(3, 100, 'a', false),
    point(8, 110),
  ]);
  const drawn = timed.map(({ charted, result }) => `${charted ? 'drawn' : '-'}${result ? ' result' : ''}`);
  expect(drawn).toEqual(['drawn', '-', '-', 'drawn result', 'drawn', 'drawn result']);
});

test('a pause of more than an hour starts a new session', () => {
  const sessions = ratingSessions([
    point(0, 100),
    point(60, 90, 'a', false),
    point(61, 120, 'b', true),
    point(61, 120, 'b', true),
    { ...point(121, 130, 'b', true), observedAt: new Date(START + 121 * MINUTE + 1).toISOString() },
  ]);
  expect(sessions).toMatchObject([
    {
      from: 0,
      to: 4,
      startRating: 100,
      endRating: 120,
      low: 90,
      high: 120,
      matches: 2,
      wins: 1,
      losses: 1,
      charted: 3,
      breakBefore: null,
    },
    { from: 4, to: 5, matches: 1, wins: 1, charted: 1, breakBefore: 60 * MINUTE + 1 },
  ]);
  expect(ratingSessions([])).toEqual([]);
});

test('a session is worded by the days and minutes that it spans', () => {
  const at = (day: number, hour: number, minute: number, second = 0) =>
    new Date(2026, 9, day, hour, minute, second).getTime();
  const now = at(20, 12, 0);
  const when = (startAt: number, endAt: number) => sessionWhen({ startAt, endAt }, now);
  expect(when(at(1, 9, 5), at(1, 9, 5, 59))).toBe('Thu, Oct 1, 09:05 AM');
  expect(when(at(1, 9, 5), at(1, 22, 6))).toBe('Thu, Oct 1, 09:05 AM–10:06 PM');
  expect(when(at(1, 23, 59), at(2, 0, 1))).toBe('Thu, Oct 1, 11:59 PM – Fri, Oct 2, 12:01 AM');
});
