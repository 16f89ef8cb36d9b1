// The tags of a note as they are typed into one field, and when two of them count as one.

/** Two tags with the same key are one, as in the store. */
function tagKey(tag: string): string {
  return tag.normalize('NFKC').toLowerCase();
}

/** Cuts at line breaks and at the commas of all scripts, so that no tag holds one; of two spellings the first stays. */
export function splitTags(text: string): string[] {
  const tags = new Map<string, string>();
  for (const piece of text.split(/[,，、\n]/)) {
    const tag = piece.trim().replace(/\s+/g, ' ');
    if (tag !== '' && !tags.has(tagKey(tag))) tags.set(tagKey(tag), tag);
  }
  return [...tags.values()];
}
