// Sorts texts and estimates their width.
import { graphemes, isWide } from '@orvane/shared';
import { current } from './locale-formatters.ts';

// Shared, as the main process shortens names too. The page takes them from here, with its other formatters.
export { firstGrapheme, graphemes, isWide, shortened, truncateToWidth } from '@orvane/shared';

/** Stands in a cell that has nothing to show. */
export const NOTHING = '–';

/** Compares two names for sorting: case and accents do not count, and 2 comes before 10. */
export function compareText(a: string, b: string): number {
  const formatters = current();
  formatters.collator ??= new Intl.Collator(formatters.collation, { sensitivity: 'base', numeric: true });
  return formatters.collator.compare(a, b);
}

/** Roughly how wide a text will be, for layouts that are computed before anything is drawn. */
export function estimateTextPx(text: string, fontPx: number): number {
  let widthAt11 = 0;
  for (const grapheme of graphemes(text)) widthAt11 += isWide(grapheme) ? 11 : 6.4;
  return (widthAt11 * fontPx) / 11;
}
