// Counts the characters of a text as a reader does, and shortens a text to a given width.

let segmenter: Intl.Segmenter | null = null;

/** Texts in which every code unit is one character. Most texts are like that, and do not need the slow segmenter. */
const APART = /^[ -~\u4E00-\u9FFF\uAC00-\uD7A3]*$/;

/** The characters of a text as a reader counts them. */
export function* graphemes(text: string): Generator<string, void> {
  if (APART.test(text)) {
    yield* text;
    return;
  }
  segmenter ??= new Intl.Segmenter('en', { granularity: 'grapheme' });
  for (const { segment } of segmenter.segment(text)) yield segment;
}

export function firstGrapheme(text: string): string {
  return graphemes(text).next().value ?? '';
}

const WIDE =
  /^[\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}\p{Extended_Pictographic}\u3000-\u303F\u30A0\u30FB\u30FC\uFF01-\uFF60\uFFE0-\uFFE6]/u;

/** Whether a character takes the room of two Latin letters. */
export function isWide(grapheme: string): boolean {
  return WIDE.test(grapheme);
}

/** The longest beginning of a text that fits into this many cells; a wide character takes two cells. */
export function truncateToWidth(text: string, cells: number): string {
  let kept = '';
  for (const grapheme of graphemes(text)) {
    cells -= isWide(grapheme) ? 2 : 1;
    if (cells < 0) break;
    kept += grapheme;
  }
  return kept;
}

/** Enough for any ordinary name, and never more than a few lines on the page. */
const SHORT_CELLS = 60;
/** More than four accents on one letter. No language needs more, and a hundred would cover other lines. */
const PILED_MARKS = /(\p{M}{4})\p{M}+/gu;

/** The text itself, or only its beginning when it is so long that it would fill the page. */
export function shortened(text: string): string {
  // An emoji can take 20 code units. Cutting first keeps a text of many megabytes from being read to its end.
  const some = text.slice(0, 20 * SHORT_CELLS).replace(PILED_MARKS, '$1');
  const begin = truncateToWidth(some, SHORT_CELLS);
  return begin === text ? text : `${begin}…`;
}
