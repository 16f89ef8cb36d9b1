// Takes the game's rich-text tags out of its descriptions.

const TAGS = /<\s*(?:\/\s*)?(?:b|i|u|s|color|size|material|quad|sprite|link|nobr)(?:=[^>]*|\s*\/?)>/gi;

/** Null when nothing is left to read. */
export function plainText(text: string | null): string | null {
  return text?.replace(TAGS, '').trim() || null;
}
