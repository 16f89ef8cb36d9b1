// Keeps together what a browser would part at the end of a line.
import type { InterfaceLocale } from '@orvane/shared';

/** Invisible, and no line ends beside it. */
const JOINER = '\u2060';

const HANGUL = '[\\uAC00-\\uD7A3]';
const CLOSED = /[)’%]$/;
const BEHIND_CLOSED = new RegExp(`(?<=[)’%])(?=${HANGUL})`, 'g');
const BEGINS_KOREAN = new RegExp(`^${HANGUL}`);

/** A Korean particle stays with the bracket, the quotation mark or the percent sign that it follows. */
function joinParticles(text: string): string {
  return text.replace(BEHIND_CLOSED, JOINER);
}

/** Whether a piece of a message begins with a particle of the piece before it: any other word would follow a space. */
function beginsWithParticle(piece: string, before: unknown): boolean {
  return BEGINS_KOREAN.test(piece) && (typeof before !== 'string' || CLOSED.test(before));
}

/** A short text without an end of a line in it. */
export function unbroken(text: string): string {
  return text.replaceAll(' ', '\u00A0');
}

/** Parts two facts on a line, and never begins one. */
export const POINT = '\u00A0· ';

const SHORT = 14;

/** Facts with points between them: lines end after a point, and not inside a short fact. */
export function endAtPoints(facts: string): string {
  const parts = facts.split(/[ \u00A0]· /);
  // A text of one fact may end its line anywhere, however short it is.
  if (parts.length === 1) return facts;
  return parts.map((fact) => (fact.length > SHORT ? fact : unbroken(fact))).join(POINT);
}

const COUNTED = /第?\d[\d,.]*(?:回合|分[钟鐘]|小[时時]|\p{Script=Han}|／\d[\d,.]*)|回合/gu;
const WITHIN_COUNTED = /(?<=[第／])|(?=[\p{Script=Han}／])/u;

/** A Chinese figure stays with the word that counts it and with the whole that it is a part of; a turn is one word. */
function joinCounters(text: string): string {
  return text.replace(COUNTED, (counted) => counted.split(WITHIN_COUNTED).join(JOINER));
}

/** The browser breaks Japanese between phrases, and takes these words for two. */
function joinWords(text: string): string {
  return text.replace(/効(?=果)|方(?=法)/g, `$&${JOINER}`);
}

/** A message in its language, with what belongs together kept on one line. */
export function joinText(words: string, locale: InterfaceLocale): string {
  const text = words.replaceAll(' · ', POINT);
  if (locale === 'ko') return joinParticles(text);
  if (locale === 'ja') return joinWords(text);
  return locale.startsWith('zh') ? joinCounters(text) : text;
}

/** The same for a message in pieces. */
export function joinNodes<N>(pieces: readonly (string | N)[], locale: InterfaceLocale): (string | N)[] {
  return pieces.map((piece, at) => {
    if (typeof piece !== 'string') return piece;
    const goesOn = locale === 'ko' && at > 0 && beginsWithParticle(piece, pieces[at - 1]);
    return (goesOn ? JOINER : '') + joinText(piece, locale);
  });
}

/** A date that is written with hyphens. */
export function wholeDate(date: string): string {
  return date.replaceAll('-', `-${JOINER}`);
}

/** From one clock time to another, each with its half of the day. */
export function wholeTimes(when: string): string {
  return when
    .replace(/ ?[–～] ?(?=(오[전후] |[上下]午)?\d\d:)/g, `${JOINER}$&${JOINER}`)
    .replace(/(?<=오[전후]) | (?=[AP]M)/g, '\u00A0');
}

/** A figure stays with the word that it counts. */
export function wholeCounts(text: string): string {
  return text.replace(/(?<=\d) (?=\p{L})/gu, '\u00A0');
}
