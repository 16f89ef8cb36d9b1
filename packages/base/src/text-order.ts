// The order of texts that no player reads as words, such as ids and instants.

/** By UTF-16 code units. */
export function textAsc(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
