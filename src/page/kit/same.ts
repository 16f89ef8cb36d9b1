// Compares records by their content, as the same answer to a second request is a new object.

/** For records and lists of plain values. Can be given to `memo` too. */
export function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false;
  const parts = Object.entries(a);
  return (
    parts.length === Object.keys(b).length &&
    parts.every(([name, part]) => name in b && isSame(part, (b as Record<string, unknown>)[name]))
  );
}
