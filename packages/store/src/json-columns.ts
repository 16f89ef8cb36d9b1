// Reads JSON columns for callers that go on when a stored text is damaged.

/** What a JSON text holds; null when there is none or it is damaged. */
export function jsonOrNull(column: string | null): unknown {
  try {
    return JSON.parse(column ?? 'null');
  } catch {
    return null;
  }
}

/** The texts of a JSON list; none when the column holds no list. */
export function textList(column: string | null): string[] {
  const list = jsonOrNull(column);
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : [];
}
