// Ranked weeks in words, and what a report counted.
import type { Denominators, StatsReport } from '@orvane/shared';
import { DAY, dateRangeText, formatList, joinSentences, utcClock, weekdayName } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';
import type { TipContent } from '../kit/tips.ts';

/**
 * Puts the weeks and the population of a report into words for the header, the picker, its tip and
 * the empty screen. A week is known by the time it starts, given as text. Each function that
 * parses it has an answer for text that is no valid time, so a bad value ends in a message and not
 * in an error.
 */
const WEEK_MS = 7 * DAY;

/** Whether the week is this week, the last one or another. Null if `weekOf` is no valid time. */
function weekKind(weekOf: string, now = Date.now()): 'this' | 'last' | 'other' | null {
  const start = Date.parse(weekOf);
  if (Number.isNaN(start)) return null;
  // A week that began 9 days ago gives floor(9/7) = 1, so 'last'. A start in the future gives a
  // negative number and thus 'other'.
  const weeksAgo = Math.floor((now - start) / WEEK_MS);
  return weeksAgo === 0 ? 'this' : weeksAgo === 1 ? 'last' : 'other';
}

function weekRange(weekOf: string, now = Date.now()): string {
  const start = Date.parse(weekOf);
  return Number.isNaN(start)
    ? t('stats-text.week.unreadable')
    : dateRangeText(start, start + WEEK_MS, 'short', now);
}

/**
 * `now` is handed on to both helpers, so that kind and range are judged by the same moment.
 */
export function weekOption({ weekOf, qualifying }: StatsReport['weeks'][number], now = Date.now()): string {
  return t('stats-text.week.option', {
    // If the week is not valid, the text of `range` says so.
    week: weekKind(weekOf, now) ?? 'other',
    range: weekRange(weekOf, now),
    n: qualifying,
  });
}

function weekPhrase(weekOf: string, now = Date.now()): string {
  return t('stats-text.week.phrase', {
    week: weekKind(weekOf, now) ?? 'unreadable',
    range: weekRange(weekOf, now),
  });
}

/**
 * Each entry is a key of `excluded` and the end of a message key. The order here is the order in
 * the sentence.
 */
const EXCLUDED = ['unfinished', 'held', 'conflicting', 'notRanked', 'qualityIssues'] as const;

function populationSentence({ matches, qualifying, excluded }: Denominators): string {
  // Comes first, as with 0 matches the next check would hold too and say that all 0 qualify.
  if (matches === 0) return t('stats-text.population.none');
  if (qualifying === matches) return t('stats-text.population.all', { n: matches });
  // Reasons without matches are dropped. With 10 matches, 7 qualifying, 1 unfinished and 2 held,
  // the list has two parts.
  const parts = EXCLUDED.filter((reason) => excluded[reason] > 0).map((reason) =>
    t(`stats-text.population.${reason}`, { n: excluded[reason] }),
  );
  return t('stats-text.population.some', { qualifying, n: matches, list: formatList(parts, 'and') });
}

export function statsSentence({ weekOf, population }: StatsReport): string {
  const counted = populationSentence(population);
  return weekOf === null
    ? counted
    : joinSentences([t('stats-text.week.counted', { week: weekPhrase(weekOf) }), counted]);
}

/** When a ranked week begins, in UTC: at the end of the weekly settlement. */
const WEEK_START = { day: 0, hour: 19 } as const;

export function weekTip({ withoutWeek: { matches: n } }: StatsReport): TipContent {
  const { day, hour } = WEEK_START;
  return {
    title: t('stats-text.week.tip.title'),
    body: joinSentences([
      t('stats-text.week.tip.cut', { day: weekdayName(day, 'long'), time: utcClock(hour) }),
      t('stats-text.week.tip.tables'),
      n > 0 ? t('stats-text.week.tip.noStart', { n }) : null,
    ]),
  };
}

export function emptyWords({ weekOf, population }: StatsReport): { title: string; body: string } {
  const one = weekOf !== null;
  // The screen calls this only when nothing qualifies. Matches above 0 then mean that there are
  // some but all were excluded, which needs other words than having none.
  if (population.matches > 0)
    return {
      title: t(one ? 'stats.empty.weekNoneQualifies' : 'stats.empty.noneQualifies'),
      body: t('stats.empty.noneQualifies.help'),
    };
  const empty = one ? 'weekNothing' : 'nothing';
  return { title: t(`stats.empty.${empty}`), body: t(`stats.empty.${empty}.help`) };
}
