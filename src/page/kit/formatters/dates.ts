// Dates, clock times, relative times and spans, in the player's time zone unless a name says UTC. Times from the main
// process are ISO texts; times that the page has computed are milliseconds.
import { remember } from '@orvane/shared';
import { englishUi, t } from '../messages.tsx';
import { current, type LocaleFormatters, pseudoWords } from './locale-formatters.ts';

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
/** After a longer pause than this, the next fight starts a new play session. */
export const SESSION_GAP_MS = 60 * MINUTE;

const DATE_PATTERNS = {
  short: { month: 'short', day: 'numeric' },
  day: { weekday: 'short', month: 'short', day: 'numeric' },
  when: { weekday: 'short', month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' },
  clock: { hour: '2-digit', minute: '2-digit' },
} as const satisfies Record<string, Intl.DateTimeFormatOptions>;

type DatePattern = keyof typeof DATE_PATTERNS;

/** A date. The year is only written if it is not the current one. */
export function dateText(at: number, pattern: DatePattern, now = Date.now()): string {
  return pseudoWords(localFormat(pattern, yearOf(at) !== yearOf(now), now).format(at));
}

/** A range of dates. English writes both in full around a dash; for other languages the platform has its own forms. */
export function dateRangeText(from: number, to: number, pattern: DatePattern, now = Date.now()): string {
  if (englishUi()) return `${dateText(from, pattern, now)} \u2013 ${dateText(to, pattern, now)}`;
  const thisYear = yearOf(now);
  const format = localFormat(pattern, yearOf(from) !== thisYear || yearOf(to) !== thisYear, now);
  return pseudoWords(format.formatRange(from, to));
}

/** The name of a weekday; 0 is Sunday. The date below was a Sunday too. */
export function weekdayName(day: number, width: 'long' | 'short' | 'narrow'): string {
  return pseudoWords(utcFormat({ weekday: width }).format(Date.UTC(2023, 0, 1 + day)));
}

/** A time of day in UTC on the 24-hour clock, whatever the language prefers. */
export function utcClock(hour: number, minute = 0): string {
  const format = utcFormat({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
  return pseudoWords(format.format(Date.UTC(2000, 0, 1, hour, minute)));
}

export function formatWhen(iso: string | null, now = Date.now()): string {
  const at = instantOf(iso);
  return at === null ? t('format.time.unknown') : dateText(at, 'when', now);
}

export function formatDay(at: number, now = Date.now()): string {
  return dateText(at, 'day', now);
}

export function formatClock(at: number, now = Date.now()): string {
  return dateText(at, 'clock', now);
}

/** How long ago something happened. Up to five minutes in the future count as now, as clocks differ. */
export function formatAgo(iso: string | null, now: number): string {
  const at = instantOf(iso);
  if (at === null) return t('format.time.unknown');
  const passed = now - at;
  if (passed < -5 * MINUTE) return dateText(at, 'short', now);
  if (passed < MINUTE) return t('format.ago.justNow');
  if (passed < HOUR) return t('format.ago.minutes', { n: Math.floor(passed / MINUTE) });
  const days = (calendarDay(now) - calendarDay(at)) / DAY;
  // The day on which the clocks go back has 25 hours.
  if (passed < DAY || days === 0) return t('format.ago.hours', { n: Math.floor(passed / HOUR) });
  if (days === 1) return t('format.ago.yesterday');
  return days < 14 ? t('format.ago.days', { n: days }) : dateText(at, 'short', now);
}

/** `formatAgo` with the present time, unless another one is given. */
export function timeAgo(iso: string | null, now = Date.now()): string {
  return formatAgo(iso, now);
}

/** A duration is rounded to the nearest second. A countdown is rounded down, so that it never shows too much time. */
export function formatSpan(ms: number, style: 'duration' | 'countdown'): string {
  const span = Math.max(0, ms);
  return style === 'duration' ? durationText(span) : countdownText(span);
}

/** Also for the length of a pause or a play session, as it leaves out the seconds. */
export function formatCountdown(ms: number): string {
  return formatSpan(ms, 'countdown');
}

function durationText(span: number): string {
  const seconds = Math.round(span / 1000);
  if (seconds < 60) return t('format.span.seconds', { s: seconds });
  return t('format.span.minutesSeconds', { m: Math.floor(seconds / 60), s: seconds % 60 });
}

function countdownText(span: number): string {
  if (span < MINUTE) return t('format.span.underMinute');
  const d = Math.floor(span / DAY);
  const h = Math.floor((span % DAY) / HOUR);
  const m = Math.floor((span % HOUR) / MINUTE);
  if (d > 0) return t('format.span.daysHours', { d, h });
  return h > 0 ? t('format.span.hoursMinutes', { h, m }) : t('format.span.minutes', { m });
}

/** The time between two ISO texts. */
export function formatDuration(from: string | null, to: string | null): string {
  const start = instantOf(from);
  const end = instantOf(to);
  if (start === null || end === null || end < start) return t('format.span.unknown');
  return formatSpan(end - start, 'duration');
}

/** A number that is the same for all times on the same local date. */
export function calendarDay(at: number): number {
  const date = new Date(at);
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
}

function instantOf(iso: string | null): number | null {
  const at = iso === null ? Number.NaN : Date.parse(iso);
  return Number.isNaN(at) ? null : at;
}

function yearOf(at: number): number {
  return new Date(at).getFullYear();
}

function localFormat(pattern: DatePattern, withYear: boolean, now: number): Intl.DateTimeFormat {
  const formatters = current();
  watchTimeZone(formatters, now);
  const fields: Intl.DateTimeFormatOptions = DATE_PATTERNS[pattern];
  const options = withYear && pattern !== 'clock' ? { ...fields, year: 'numeric' as const } : fields;
  return remember(
    formatters.dates,
    JSON.stringify(options),
    () => new Intl.DateTimeFormat(formatters.tag, options),
  );
}

/**
 * A date formatter keeps the time zone in which it was made. If the computer's zone changes, new formatters are needed.
 * A zone is recognised by its offsets from UTC in winter and in summer, as its name is slow to ask for.
 */
function watchTimeZone(formatters: LocaleFormatters, now: number): void {
  const year = yearOf(now);
  const zone = `${new Date(year, 0, 1).getTimezoneOffset()} ${new Date(year, 6, 1).getTimezoneOffset()}`;
  if (zone === formatters.zone) return;
  formatters.dates.clear();
  formatters.zone = zone;
}

function utcFormat(fields: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const { utc, tag } = current();
  const options: Intl.DateTimeFormatOptions = { ...fields, timeZone: 'UTC' };
  return remember(utc, JSON.stringify(options), () => new Intl.DateTimeFormat(tag, options));
}
