// Corrects the present time by which the age of stored records is counted, so that a wrong clock deletes none of them.

/** A clock this far ahead of the newest record is taken for wrong. */
const CLOCK_AHEAD_MAX_MS = 365 * 86_400_000;

/** The present time. With a clock set far ahead, every record would seem too old: then the newest record's time. */
export function plausibleNow(nowMs: number, newestMs: number | null): number {
  return newestMs !== null && nowMs - newestMs > CLOCK_AHEAD_MAX_MS ? newestMs : nowMs;
}
