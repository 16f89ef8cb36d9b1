// Tells whether two values hold the same: an answer that is asked for again comes as another record.

/** For records and lists of plain values; also as the comparison of a `memo`. */
export function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false;
  const parts = Object.entries(a);
  return (
    parts.length === Object.keys(b).length &&
    parts.every(([name, part]) => name in b && isSame(part, (b as Record<string, unknown>)[name]))
  );
}
