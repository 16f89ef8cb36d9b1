// What the Rating screen works out by itself: the place on the ladder, the weekly settlement and play sessions.
import type { RatingPoint, TierMark } from '@orvane/shared';
import {
  calendarDay,
  formatClock,
  formatDay,
  formatSpan,
  HOUR,
  MINUTE,
  SESSION_GAP_MS,
  utcClock,
  weekdayName,
} from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';

export { calendarDay };

/** The ladder settles on Sundays and starts anew when that ends. */
const SETTLEMENT_DAY_UTC = 0;
const SETTLEMENT_START_HOUR_UTC = 14;
const SETTLEMENT_END_HOUR_UTC = 19;

export { SESSION_GAP_MS };

export interface LadderPosition {
  current: TierMark;
  division: number | null;
  aboveFloor: number;
  next: TierMark | null;
  toNext: number | null;
  /** What the next bracket is: another division of the same tier, another tier, or not known. */
  nextKind: 'division' | 'tier' | null;
}

/** A tier's name and division, from a key such as "grandMaster-5". */
export function tierParts({ key }: Pick<TierMark, 'key'>): { tier: string; division: number | null } {
  const [, tier, digits] = /^(.+)-(\d+)$/s.exec(key) ?? [];
  return tier === undefined ? { tier: key, division: null } : { tier, division: Number(digits) };
}

export function ladderPosition(rating: number, tiers: readonly TierMark[]): LadderPosition | null {
  const marks = [...tiers].sort((a, b) => a.scoreMin - b.scoreMin);
  const place = Math.max(
    0,
    marks.findLastIndex((mark) => mark.scoreMin <= rating),
  );
  const current = marks[place];
  if (current === undefined || !Number.isFinite(rating)) return null;
  const next = marks[place + 1] ?? null;
  return {
    current,
    division: tierParts(current).division,
    aboveFloor: rating - current.scoreMin,
    next,
    toNext: next && next.scoreMin - rating,
    nextKind: next && stepKind(current, next),
  };
}

function stepKind(from: TierMark, to: TierMark): 'division' | 'tier' | null {
  const [a, b] = [tierParts(from), tierParts(to)];
  if (a.division === null || b.division === null) return null;
  return a.tier === b.tier ? 'division' : 'tier';
}

interface SettlementWindow {
  start: number;
  end: number;
  active: boolean;
}

/** The settlement that runs at an instant, or the next one. */
export function settlementWindow(now: number): SettlementWindow {
  const today = new Date(now);
  const daysAhead = (7 + SETTLEMENT_DAY_UTC - today.getUTCDay()) % 7;
  const length = (SETTLEMENT_END_HOUR_UTC - SETTLEMENT_START_HOUR_UTC) * HOUR;
  const startIn = (days: number) =>
    Date.UTC(
      today.getUTCFullYear(),
      today.getUTCMonth(),
      today.getUTCDate() + days,
      SETTLEMENT_START_HOUR_UTC,
    );
  const coming = startIn(daysAhead);
  const start = coming + length > now ? coming : startIn(daysAhead + 7);
  return { start, end: start + length, active: start <= now };
}

export function settlementText(now: number): { headline: string; note: string } {
  const { start, end, active } = settlementWindow(now);
  const headline = active
    ? t('rating.settlement.now', { span: formatCountdown(end - now) })
    : t('rating.settlement.in', { span: formatCountdown(start - now) });
  return { headline, note: t('rating.settlement.note', windowParams()) };
}

export function formatCountdown(ms: number): string {
  return formatSpan(ms, 'countdown');
}

function windowParams(): { day: string; start: string; end: string } {
  return {
    day: weekdayName(SETTLEMENT_DAY_UTC, 'long'),
    start: utcClock(SETTLEMENT_START_HOUR_UTC),
    end: utcClock(SETTLEMENT_END_HOUR_UTC),
  };
}

export function settlementHours(): string {
  return t('rating.settlement.window', windowParams());
}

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

export function groupSessions(timed: readonly TimedPoint[], gapMs = SESSION_GAP_MS): RatingSession[] {
  const sessions: RatingSession[] = [];
  let seen = new Set<string>();
  let session: RatingSession | null = null;
  for (const [i, { point, t, charted }] of timed.entries()) {
    if (session === null || t - session.endAt > gapMs) {
      session = openSession(i, t, point.rating, session);
      sessions.push(session);
      seen = new Set();
    }
    session.to = i + 1;
    session.endAt = t;
    session.endRating = point.rating;
    session.low = Math.min(session.low, point.rating);
    session.high = Math.max(session.high, point.rating);
    if (charted) session.charted++;
    if (point.matchId === null || seen.has(point.matchId)) continue;
    seen.add(point.matchId);
    session.matches++;
    if (point.selfWon === true) session.wins++;
    if (point.selfWon === false) session.losses++;
  }
  return sessions;
}

function openSession(from: number, t: number, rating: number, before: RatingSession | null): RatingSession {
  return {
    from,
    to: from,
    startAt: t,
    endAt: t,
    startRating: rating,
    endRating: rating,
    low: rating,
    high: rating,
    matches: 0,
    wins: 0,
    losses: 0,
    charted: 0,
    breakBefore: before && t - before.endAt,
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
