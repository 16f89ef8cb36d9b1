// Prevents line breaks in the wrong places, such as between a number and its unit.
import type { InterfaceLocale } from '@orvane/shared';

/** An invisible character that allows no line break on either side. */
const JOINER = '\u2060';

const HANGUL = '[\\uAC00-\\uD7A3]';
const CLOSED = /[)’%]$/;
const BEHIND_CLOSED = new RegExp(`(?<=[)’%])(?=${HANGUL})`, 'g');
const BEGINS_KOREAN = new RegExp(`^${HANGUL}`);

/** No line break between a Korean particle and a bracket, quotation mark or percent sign before it. */
function joinParticles(text: string): string {
  return text.replace(BEHIND_CLOSED, JOINER);
}

/** Whether a piece of a message begins with a particle. It does if there is no space before it. */
function beginsWithParticle(piece: string, before: unknown): boolean {
  return BEGINS_KOREAN.test(piece) && (typeof before !== 'string' || CLOSED.test(before));
}

/** A text that stays on one line. */
export function unbroken(text: string): string {
  return text.replaceAll(' ', '\u00A0');
}

/** The point between two facts. A line can end after it, but never before it. */
export const POINT = '\u00A0· ';

const SHORT = 14;

/** For facts with points between them: a line may end after a point, but not inside a short fact. */
export function endAtPoints(facts: string): string {
  const parts = facts.split(/[ \u00A0]· /);
  // A single fact may break anywhere.
  if (parts.length === 1) return facts;
  return parts.map((fact) => (fact.length > SHORT ? fact : unbroken(fact))).join(POINT);
}

const COUNTED = /第?\d[\d,.]*(?:回合|分[钟鐘]|小[时時]|\p{Script=Han}|／\d[\d,.]*)|回合/gu;
const WITHIN_COUNTED = /(?<=[第／])|(?=[\p{Script=Han}／])/u;

/** No line break in a Chinese number with its counting word or its whole ("3／5"), nor in the word for a turn. */
function joinCounters(text: string): string {
  return text.replace(COUNTED, (counted) => counted.split(WITHIN_COUNTED).join(JOINER));
}

/** No line break inside these two Japanese words, which the browser takes for two phrases each. */
function joinWords(text: string): string {
  return text.replace(/効(?=果)|方(?=法)/g, `$&${JOINER}`);
}

/** A message without the line breaks that are wrong in its language. */
export function joinText(words: string, locale: InterfaceLocale): string {
  const text = words.replaceAll(' · ', POINT);
  if (locale === 'ko') return joinParticles(text);
  if (locale === 'ja') return joinWords(text);
  return locale.startsWith('zh') ? joinCounters(text) : text;
}

/** `joinText` for a message in pieces. */
export function joinNodes<N>(pieces: readonly (string | N)[], locale: InterfaceLocale): (string | N)[] {
  return pieces.map((piece, at) => {
    if (typeof piece !== 'string') return piece;
    const goesOn = locale === 'ko' && at > 0 && beginsWithParticle(piece, pieces[at - 1]);
    return (goesOn ? JOINER : '') + joinText(piece, locale);
  });
}

/** A date such as 2026-01-31, without line breaks. */
export function wholeDate(date: string): string {
  return date.replaceAll('-', `-${JOINER}`);
}

/** Clock times such as "09:00 PM – 11:00 PM", without a line break inside. */
export function wholeTimes(when: string): string {
  return when
    .replace(/ ?[–～] ?(?=(오[전후] |[上下]午)?\d\d:)/g, `${JOINER}$&${JOINER}`)
    .replace(/(?<=오[전후]) | (?=[AP]M)/g, '\u00A0');
}

/** No line break between a number and the word after it. */
export function wholeCounts(text: string): string {
  return text.replace(/(?<=\d) (?=\p{L})/gu, '\u00A0');
}
