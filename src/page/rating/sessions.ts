// Groups rating points into play sessions, sums up each session, and chooses the points that the chart draws.
import type { RatingPoint } from '@orvane/shared';
import { calendarDay, formatClock, formatDay, HOUR, MINUTE, SESSION_GAP_MS } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';

export interface TimedPoint {
  point: RatingPoint;
  t: number;
  /** Whether the chart draws the point: only if the rating changed or a match ended. */
  charted: boolean;
  /** Whether the point is the last one of its match. */
  result: boolean;
}

export function timedPoints(points: readonly RatingPoint[]): TimedPoint[] {
  const timed = points.map((point) => ({ point, t: Date.parse(point.observedAt) })).sort((a, b) => a.t - b.t);
  const lastOfMatch = new Map(timed.map(({ point }, i) => [point.matchId, i]));
  let drawn: number | null = null;
  return timed.map(({ point, t }, i) => {
    const result = point.matchId !== null && lastOfMatch.get(point.matchId) === i;
    const charted = result || point.rating !== drawn;
    if (charted) drawn = point.rating;
    return { point, t, charted, result };
  });
}

export interface RatingSession {
  /** The index of the session's first point. `to` is the index after its last point. */
  from: number;
  to: number;
  startAt: number;
  endAt: number;
  startRating: number;
  endRating: number;
  low: number;
  high: number;
  matches: number;
  wins: number;
  losses: number;
  charted: number;
  /** The pause since the session before, in milliseconds. */
  breakBefore: number | null;
}

/** Starts a new session after each pause of more than `gapMs`. */
export function groupSessions(timed: readonly TimedPoint[], gapMs = SESSION_GAP_MS): RatingSession[] {
  const starts = [...timed.keys()].filter((i) => i === 0 || timed[i]!.t - timed[i - 1]!.t > gapMs);
  return starts.map((from, nth) => sessionOf(timed, from, starts[nth + 1] ?? timed.length));
}

function sessionOf(timed: readonly TimedPoint[], from: number, to: number): RatingSession {
  const own = timed.slice(from, to);
  const first = own[0]!;
  const last = own.at(-1)!;
  const ratings = own.map(({ point }) => point.rating);
  // A match with several points counts once, by its first point in this session.
  const byMatch = Map.groupBy(own, ({ point }) => point.matchId);
  byMatch.delete(null);
  const verdicts = [...byMatch.values()].map(([opening]) => opening!.point.selfWon);
  return {
    from,
    to,
    startAt: first.t,
    endAt: last.t,
    startRating: first.point.rating,
    endRating: last.point.rating,
    low: Math.min(...ratings),
    high: Math.max(...ratings),
    matches: verdicts.length,
    wins: verdicts.filter((won) => won === true).length,
    losses: verdicts.filter((won) => won === false).length,
    charted: own.filter(({ charted }) => charted).length,
    breakBefore: from === 0 ? null : first.t - timed[from - 1]!.t,
  };
}

export function ratingSessions(points: readonly RatingPoint[], gapMs = SESSION_GAP_MS): RatingSession[] {
  return groupSessions(timedPoints(points), gapMs);
}

/** A number that is the same for all times in the same minute on a local clock. */
function clockMinute(at: number): number {
  const date = new Date(at);
  return calendarDay(at) + date.getHours() * HOUR + date.getMinutes() * MINUTE;
}

/** A session's date and times. */
export function sessionWhen(
  { startAt, endAt }: Pick<RatingSession, 'startAt' | 'endAt'>,
  now = Date.now(),
): string {
  const start = formatClock(startAt, now);
  const end = formatClock(endAt, now);
  const day = formatDay(startAt, now);
  if (calendarDay(startAt) !== calendarDay(endAt)) {
    return t('rating.session.twoDays', { startDay: day, start, endDay: formatDay(endAt, now), end });
  }
  if (clockMinute(startAt) === clockMinute(endAt)) return t('rating.session.oneTime', { day, time: start });
  return t('rating.session.sameDay', { day, start, end });
}
