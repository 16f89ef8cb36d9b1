// Tells from when on the age of stored records counts, so that a wrong clock deletes none of them.

/** A clock this far ahead of the newest record is taken for wrong. */
const CLOCK_AHEAD_MAX_MS = 365 * 86_400_000;

/** With a clock set far into the future, every record would be too old. Age then counts from the newest one. */
export function plausibleNow(nowMs: number, newestMs: number | null): number {
  return newestMs !== null && nowMs - newestMs > CLOCK_AHEAD_MAX_MS ? newestMs : nowMs;
}
