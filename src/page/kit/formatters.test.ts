/*
 * Checks the formatters against exact texts, mostly in English, with Korean, Japanese and the
 * pseudo-locale where their rules differ. The active locale is state shared by the whole module:
 * `speak` replaces it, the formatters read it at each call, and English is put back after each
 * test. Dates are built from local fields and compared with a fixed present time, so the results
 * depend neither on the day nor on the time zone of the computer. Splitting into characters is
 * compared with the platform's own segmenter on random texts instead.
 */
import { ENGLISH_STATE, type InterfaceLocale, type Locale, setActiveLocale } from '@orvane/shared';
import * as fc from 'fast-check';
import { afterEach, describe, expect, it, test } from 'vitest';
import {
  compareText,
  current,
  DAY,
  dateRangeText,
  dateText,
  estimateTextPx,
  firstGrapheme,
  formatAgo,
  formatBytes,
  formatClock,
  formatDelta,
  formatDuration,
  formatFixed,
  formatInteger,
  formatList,
  formatNumber,
  formatOrdinal,
  formatPercent,
  formatPercentValue,
  formatRating,
  formatSigned,
  formatSpan,
  formatStarLink,
  formatWhen,
  graphemes,
  HOUR,
  joinSentences,
  listSeparators,
  MINUTE,
  ownRating,
  ratingAcross,
  shortened,
  truncateToWidth,
  utcClock,
  weekdayName,
} from './formatters.ts';
import { loadCatalog } from './messages.tsx';

/**
 * Starts from the English state each time, so a data language or system list given in one call
 * does not carry over to the next.
 */
function speak(ui: InterfaceLocale, more: { data?: Locale; system?: string[] } = {}): void {
  setActiveLocale({ ...ENGLISH_STATE, ui, ...more });
}
afterEach(() => speak('en'));

// The calls in the rows run while the table is built, before a test or the `afterEach` has run, so
// no row can depend on `speak`. The rounding rows follow `toFixed`: 1.005 is stored slightly below
// its value and gives 1.00, written "1", while 12.5 is exact and goes up to 13. The sign is chosen
// after rounding, which is why -0.4 percent has no minus.
test.each([
  ['formatNumber', formatNumber(1234.5678), '1,234.568'],
  ['formatNumber, negative', formatNumber(-1234), '-1,234'],
  ['formatNumber, negative that rounds to zero', formatNumber(-0.0004), '0'],
  ['formatNumber, a half that is less as a double', formatNumber(1.005, { maxDecimals: 2 }), '1'],
  ['formatNumber, decimals win', formatNumber(2, { decimals: 2, maxDecimals: 0 }), '2.00'],
  ['formatInteger', formatInteger(1234.5), '1,235'],
  ['formatFixed', formatFixed(1234, 1), '1234.0'],
  ['formatSigned', formatSigned(1234), '+1,234'],
  ['formatSigned, negative', formatSigned(-1.5), '−1.5'],
  ['formatSigned, nearly zero', formatSigned(0.0004) + formatSigned(-0.0004), '00'],
  ['formatDelta', formatDelta(-1234), '−1234'],
  ['formatDelta, gained', formatDelta(14), '+14'],
  ['formatDelta, unknown', formatDelta(null), 'no delta'],
  ['formatPercent', formatPercent(0.125), '13%'],
  ['formatPercentValue', formatPercentValue(-12.5, { decimals: 1 }), '−12.5%'],
  ['formatPercentValue, nearly zero', formatPercentValue(-0.4), '0%'],
  ['formatPercentValue, zero with a sign', formatPercentValue(-0.4, { sign: 'always' }), '+0%'],
  [
    'formatPercentValue, a sign before decimals',
    formatPercentValue(0, { decimals: 1, sign: 'always' }),
    '+0.0%',
  ],
  ['formatOrdinal', [1, 2, 3, 4, 11, 22].map(formatOrdinal).join(' '), '1st 2nd 3rd 4th 11th 22nd'],
  ['formatRating', formatRating(2380), '2380'],
  ['ratingAcross', ratingAcross(2380, 14), '2380 → 2394'],
  ['ratingAcross, not yet known', ratingAcross(2380, null), '2380 going in'],
  ['ratingAcross, nothing known', ratingAcross(null, 14), 'no rating'],
  ['formatStarLink', `${formatStarLink(1200)}, ${formatStarLink(null)}`, 'Star Link 1200, Star Link unknown'],
  ['estimateTextPx', estimateTextPx('ab', 11), 12.8],
  ['estimateTextPx, wide', estimateTextPx('星a', 22), 34.8],
  ['truncateToWidth', truncateToWidth('星辰大', 5), '星辰'],
  ['truncateToWidth, whole', truncateToWidth('星辰大', 6), '星辰大'],
  ['shortened, a name', shortened('Grimwald the Everlasting'), 'Grimwald the Everlasting'],
  ['shortened, a crafted name', shortened('W'.repeat(32_000)), `${'W'.repeat(60)}…`],
  ['shortened, marks piled on a letter', shortened(`A${'\u0301'.repeat(32_000)}`), `A${'\u0301'.repeat(4)}…`],
  ['truncateToWidth, an emoji is one character', truncateToWidth('👩‍👩‍👧a', 2), '👩‍👩‍👧'],
  ['firstGrapheme', [firstGrapheme('e\u0301x'), firstGrapheme('')], ['e\u0301', '']],
])('%s', (_, text, expected) => {
  // Some rows yield a number or an array, so the comparison is by content.
  expect(text).toEqual(expected);
});

test('characters are those that the platform finds', async () => {
  const platform = new Intl.Segmenter('en', { granularity: 'grapheme' });
  // The spread splits by code point, so the two halves of the flag and the joiner are pieces of
  // their own. Random texts thus also hold lone flag halves, marks without a letter and joiners in
  // odd places.
  const pieces = fc.constantFrom(...'a 한星ゕ\u3099\u0301\u1100\u1161\u11a8\r\n\u200d\ufe0f👩🇰🇷');
  await fc.assert(
    fc.property(fc.string({ unit: pieces }), (text) => {
      expect([...graphemes(text)]).toEqual(Array.from(platform.segment(text), ({ segment }) => segment));
    }),
  );
});

test('byte sizes step at 1,024', () => {
  // The unit is chosen before rounding: one byte less than 1,024² is still in KB, and 1023.999 is
  // then written as 1024.0.
  const sizes = [0, 1023, 1024, 1536, 1024 ** 2 - 1, 1024 ** 2, 1024 ** 3].map(formatBytes);
  expect(sizes).toEqual(['0 B', '1023 B', '1.0 KB', '1.5 KB', '1024.0 KB', '1.0 MB', '1.00 GB']);
});

test('the own rating of a match is the one after it where that is known', () => {
  expect(ownRating({ selfRating: 2380, ratingDelta: -8 })).toEqual({ rating: 2372, instant: 'after' });
  expect(ownRating({ selfRating: 2380, ratingDelta: null })).toEqual({ rating: 2380, instant: 'going-in' });
  expect(ownRating({ selfRating: null, ratingDelta: 5 })).toEqual({ rating: null, instant: 'unknown' });
});

describe('dates', () => {
  // Eight in the morning sets calendar days apart from spans of 24 hours: 23 hours ago is already
  // the day before but still counts in hours, and 30 hours ago is 02:00 on that day, hence
  // "yesterday".
  const now = new Date(2026, 0, 20, 8, 0).getTime();
  const ago = (ms: number) => formatAgo(new Date(now - ms).toISOString(), now);

  it('say how long ago something happened, by calendar days', () => {
    expect([30_000, -4 * MINUTE, 59 * MINUTE, 23 * HOUR, 30 * HOUR, 13 * DAY].map(ago)).toEqual([
      'just now',
      'just now',
      '59 min ago',
      '23 h ago',
      'yesterday',
      '13 d ago',
    ]);
    // From 14 days on a date is shown, with its year only if that differs. Six minutes ahead is
    // beyond the five that pass as "just now", so it gets a date too.
    expect([14 * DAY, 31 * DAY, -6 * MINUTE].map(ago)).toEqual(['Jan 6', 'Dec 20, 2025', 'Jan 20']);
    expect([formatAgo(null, now), formatAgo('no date', now), formatWhen(null)]).toEqual(
      Array(3).fill('time unknown'),
    );
  });

  it('follow the English of the system; numbers never do', () => {
    // The first usable English entry wins. German is skipped, the next two are not valid tags even
    // with hyphens for underscores, and the fourth becomes `en-GB` once trimmed.
    speak('en', { system: ['de-DE', 'not a tag', 'en_GB.UTF-8', ' en_GB ', 'en-US'] });
    expect(current()).toMatchObject({ tag: 'en-GB', numberTag: 'en-US' });
    expect(dateText(now, 'day', now)).toBe('Tue 20 Jan');
    expect(formatNumber(1234.5)).toBe('1,234.5');
    // Outside English the system list has no say, and sorting follows the data language, not the
    // interface.
    speak('ko', { data: 'th', system: ['en-GB'] });
    expect(current()).toMatchObject({ tag: 'ko', numberTag: 'ko', collation: 'th' });
  });

  it('in an English range each end says its own year', () => {
    const range = dateRangeText(now - 31 * DAY, now, 'short', now);
    expect(range).toBe('Dec 20, 2025 – Jan 20');
  });

  it('are accented where the platform worded them', () => {
    speak('en-XA');
    expect(dateText(new Date(2026, 0, 5).getTime(), 'short', now)).toBe('⟦Ĵáñ 5⟧');
    expect(formatClock(new Date(2026, 0, 5, 14, 5).getTime(), now)).toBe('⟦02:05 ÞṀ⟧');
    // A text without Latin letters gets no brackets.
    expect(utcClock(19)).toBe('19:00');
    // Only the joining word is accented; the items pass through as they are.
    expect(formatList(['a', 'b'])).toBe('a⟦ áñđ ⟧b');
    expect(formatList(['a', 'b'], 'plain')).toBe('a, b');
    expect(formatNumber(1.5)).toBe('1.5');
  });

  it('know weekdays and the 24-hour clock in UTC', () => {
    expect([weekdayName(0, 'long'), weekdayName(6, 'short')]).toEqual(['Sunday', 'Sat']);
    expect([utcClock(0), utcClock(19, 5)]).toEqual(['00:00', '19:05']);
  });
});

test('spans are rounded to the second, countdowns never up', () => {
  // Rounding comes before the split into minutes, so 59,500 ms becomes 60 seconds and then "1 min
  // 0 s", never "60 s". Negative spans count as zero.
  const durations = [59_499, 59_500, 75 * MINUTE + 3000, -5].map((ms) => formatSpan(ms, 'duration'));
  expect(durations).toEqual(['59 s', '1 min 0 s', '75 min 3 s', '0 s']);
  // Each unit is cut off, not rounded: 59,999 ms is still under a minute. With days, the minutes
  // are left out.
  const countdowns = [59_999, 59 * MINUTE + 59_999, 90 * MINUTE, 25 * HOUR].map((ms) =>
    formatSpan(ms, 'countdown'),
  );
  expect(countdowns).toEqual(['under a minute', '59 min', '1 h 30 min', '1 d 1 h']);
  const at = (s: number) => new Date(s * 1000).toISOString();
  expect([formatDuration(at(0), at(61)), formatDuration(at(61), at(0)), formatDuration(null, at(0))]).toEqual(
    ['1 min 1 s', 'unknown', 'unknown'],
  );
});

test('lists and sentences are joined as the language joins them', async () => {
  expect(formatList(['a', 'b', 'c'])).toBe('a, b and c');
  expect(formatList(['a', 'b', 'c'], 'or')).toBe('a, b or c');
  expect(formatList(['a', 'b', 'c'], 'plain')).toBe('a, b, c');
  // There is one separator fewer than there are items, and none for a single item.
  expect([1, 2, 3].map((count) => listSeparators(count))).toEqual([[], [' and '], [', ', ' and ']]);
  expect(listSeparators(3, 'plain')).toEqual([', ', ', ']);
  expect(joinSentences(['A.', null, '', 'B.'])).toBe('A. B.');
  // The separator of a plain list comes from a message, so the catalog has to be loaded before it
  // is asked for. The gap between sentences depends on the language code alone.
  await loadCatalog('ja');
  speak('ja');
  expect(joinSentences(['A.', null, '', 'B.'])).toBe('A.B.');
  expect(formatList(['a', 'b'], 'plain')).toBe('a、b');
});

test('names sort by their own language, without case, and 2 before 10', () => {
  // Digits compare as numbers, and neither case nor accents count, so "Ünit 1" comes first by its
  // 1.
  expect(['Unit 10', 'unit 2', 'Ünit 1'].sort(compareText)).toEqual(['Ünit 1', 'unit 2', 'Unit 10']);
  expect(compareText('A', 'á')).toBe(0);
});
