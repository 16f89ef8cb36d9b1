// How much work a pass over the store may ask for at once.

/** A limit rounded down and held between 1 and 10,000. */
export function listLimit(limit: number): number {
  return Math.min(Math.max(Math.floor(limit) || 1, 1), 10_000);
}
