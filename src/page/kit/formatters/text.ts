// Texts compared and measured: their order, their characters as a reader counts them, and their width.
import { current } from './record.ts';

/** The order in which a list shows two names: case and accents do not count, and 2 comes before 10. */
export function compareText(a: string, b: string): number {
  const formatters = current();
  formatters.collator ??= new Intl.Collator(formatters.collation, { sensitivity: 'base', numeric: true });
  return formatters.collator.compare(a, b);
}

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
  const some = text.slice(0, 20 * SHORT_CELLS).replace(PILED_MARKS, '$1');
  const begin = truncateToWidth(some, SHORT_CELLS);
  return begin === text ? text : `${begin}…`;
}

/** About how wide a text will be, for a layout that is settled before anything is drawn. */
export function estimateTextPx(text: string, fontPx: number): number {
  let width = 0;
  for (const grapheme of graphemes(text)) width += isWide(grapheme) ? 11 : 6.4;
  return (width * fontPx) / 11;
}
