// The characters of a text as a reader counts them, and how much of a text some room holds.

let segmenter: Intl.Segmenter | null = null;

/** Letters that never join with one another. The platform takes long to part a text, and most have no others. */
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

/** The longest beginning of a text that fits into so many cells; a wide character takes two. */
export function truncateToWidth(text: string, cells: number): string {
  let kept = '';
  for (const grapheme of graphemes(text)) {
    cells -= isWide(grapheme) ? 2 : 1;
    if (cells < 0) break;
    kept += grapheme;
  }
  return kept;
}

/** A few lines, wherever the text stands. */
const SHORT_CELLS = 60;
/** No language sets more marks on one letter; a hundred of them would cover what stands above and below. */
const PILED_MARKS = /(\p{M}{4})\p{M}+/gu;

/** The text itself, or its beginning where a crafted one would fill the page. */
export function shortened(text: string): string {
  // Enough for so many of the longest emoji: a text without end need not be parted.
  const some = text.slice(0, 20 * SHORT_CELLS).replace(PILED_MARKS, '$1');
  const begin = truncateToWidth(some, SHORT_CELLS);
  return begin === text ? text : `${begin}…`;
}
