// Reads JSON columns for upkeep, which goes on when a stored text is damaged.

/** The texts of a JSON list; none when the column holds no list. */
export function textList(column: string | null): string[] {
  try {
    const list: unknown = JSON.parse(column ?? '[]');
    return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : [];
  } catch {
    // A damaged text holds no list.
    return [];
  }
}
