// Gives the time from which the age of stored records is counted. A computer clock that is far ahead would make all of
// them seem old enough to delete.

/** A clock this far ahead of the newest record is taken for wrong. */
const CLOCK_AHEAD_MAX_MS = 365 * 86_400_000;

/** The present time, or the time of the newest record when the clock is too far ahead of that record. */
export function plausibleNow(nowMs: number, newestMs: number | null): number {
  return newestMs !== null && nowMs - newestMs > CLOCK_AHEAD_MAX_MS ? newestMs : nowMs;
}
