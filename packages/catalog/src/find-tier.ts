// Places a rating among tiers, which stand in ascending order of their floors.

/** The row that a rating falls in; the first one for a rating below them all. */
export function findTier<Row extends { scoreMin: number }>(rows: readonly Row[], rating: number): Row | null {
  if (!Number.isFinite(rating)) return null;
  return rows.findLast(({ scoreMin }) => scoreMin <= rating) ?? rows[0] ?? null;
}
