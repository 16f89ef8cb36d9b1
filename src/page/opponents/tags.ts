// Splits the text of the tags field into tags.

/** Tags with the same key count as one. The store has the same rule. */
function tagKey(tag: string): string {
  return tag.normalize('NFKC').toLowerCase();
}

/** Splits at line breaks and at Western, Chinese and Japanese commas. Of two spellings of a tag, the first counts. */
export function splitTags(text: string): string[] {
  const tags = new Map<string, string>();
  for (const piece of text.split(/[,，、\n]/)) {
    const tag = piece.trim().replace(/\s+/g, ' ');
    if (tag !== '' && !tags.has(tagKey(tag))) tags.set(tagKey(tag), tag);
  }
  return [...tags.values()];
}
