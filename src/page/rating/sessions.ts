// The points of a rating in play sessions: what each session came to, and what of it the chart draws.
import type { RatingPoint } from '@orvane/shared';
import { calendarDay, formatClock, formatDay, HOUR, MINUTE, SESSION_GAP_MS } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';

export interface TimedPoint {
  point: RatingPoint;
  t: number;
  /** Whether the chart draws it: a change of the rating, or a match's result. */
  charted: boolean;
  /** Whether it is the last point of its match. */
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
  /** Index of its first timed point, and one past the index of its last. */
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

/** A pause of more than `gapMs` parts two sessions. */
export function groupSessions(timed: readonly TimedPoint[], gapMs = SESSION_GAP_MS): RatingSession[] {
  const starts = [...timed.keys()].filter((i) => i === 0 || timed[i]!.t - timed[i - 1]!.t > gapMs);
  return starts.map((from, nth) => sessionOf(timed, from, starts[nth + 1] ?? timed.length));
}

function sessionOf(timed: readonly TimedPoint[], from: number, to: number): RatingSession {
  const own = timed.slice(from, to);
  const first = own[0]!;
  const last = own.at(-1)!;
  const ratings = own.map(({ point }) => point.rating);
  // A match counts once, by its first point.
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

/** A key that two instants share exactly when a local clock shows the same date and minute. */
function clockMinute(at: number): number {
  const date = new Date(at);
  return calendarDay(at) + date.getHours() * HOUR + date.getMinutes() * MINUTE;
}

/** When a session took place. */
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
