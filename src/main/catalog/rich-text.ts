// Takes the game's rich-text tags out of its descriptions.

const TAGS = /<\s*(?:\/\s*)?(?:b|i|u|s|color|size|material|quad|sprite|link|nobr)(?:=[^>]*|\s*\/?)>/gi;

/** Null when nothing is left to read. */
export function plainText(text: string | null): string | null {
  if (text === null) return null;
  // No tag can end after the last ">". To search on from every "<" behind it would take long.
  const closed = text.lastIndexOf('>') + 1;
  return (text.slice(0, closed).replace(TAGS, '') + text.slice(closed)).trim() || null;
}
