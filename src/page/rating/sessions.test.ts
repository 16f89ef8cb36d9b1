/*
 * Checks the way from raw rating points to worded sessions: which points are drawn, where a pause
 * splits them, and how a session's dates read. Points are given in minutes after a fixed start,
 * which keeps the pauses easy to read off.
 */
import type { RatingPoint } from '@orvane/shared';
import { expect, test } from 'vitest';
import { MINUTE } from '../kit/formatters.ts';
import { ratingSessions, sessionWhen, timedPoints } from './sessions.ts';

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
  // The newest point comes first to show that the input gets sorted.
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
  // The pause of exactly 60 minutes does not split; the one that is a millisecond longer does.
  const sessions = ratingSessions([
    point(0, 100),
    point(60, 90, 'a', false),
    point(61, 120, 'b', true),
    point(61, 120, 'b', true),
    { ...point(121, 130, 'b', true), observedAt: new Date(START + 121 * MINUTE + 1).toISOString() },
  ]);
  // Match "b" spans the split and counts in both sessions. Its repeated point at minute 61 is not
  // drawn, as the rating stays at 120 and the match's last point comes later, which leaves 3
  // drawn.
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
  // Built from local date parts, so the expected clock times hold in any time zone. Month 9 is
  // October.
  const at = (day: number, hour: number, minute: number, second = 0) =>
    new Date(2026, 9, day, hour, minute, second).getTime();
  const now = at(20, 12, 0);
  const when = (startAt: number, endAt: number) => sessionWhen({ startAt, endAt }, now);
  expect(when(at(1, 9, 5), at(1, 9, 5, 59))).toBe('Thu, Oct 1, 09:05 AM');
  expect(when(at(1, 9, 5), at(1, 22, 6))).toBe('Thu, Oct 1, 09:05 AM–10:06 PM');
  // Only two minutes long, but it crosses midnight, so both days are named.
  expect(when(at(1, 23, 59), at(2, 0, 1))).toBe('Thu, Oct 1, 11:59 PM – Fri, Oct 2, 12:01 AM');
});
