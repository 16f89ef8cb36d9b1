// Converts capture times. They are counted in ticks since 1970, and each interface says how many ticks it counts in a
// second.

/** The last moment that can be written with a year of four digits. */
const LAST_MILLISECOND = Date.UTC(9999, 11, 31, 23, 59, 59, 999);

/**
 * The time in milliseconds with a fraction, to compare moments. A number cannot hold every nanosecond: the last ones of
 * a millisecond round up to the next.
 */
export function ticksToMilliseconds(ticks: bigint, tsResolution: number): number {
  const perSecond = BigInt(tsResolution);
  return Number(ticks / perSecond) * 1000 + (Number(ticks % perSecond) * 1000) / tsResolution;
}

/** The time in whole milliseconds, for texts. The fraction is cut off before it can round up. */
export function ticksToWholeMilliseconds(ticks: bigint, tsResolution: number): number {
  return Number((ticks * 1000n) / BigInt(tsResolution));
}

/**
 * The moment as ISO 8601 text. A damaged capture can name any year: a moment after the year 9999 is written as the last
 * millisecond of 9999.
 */
export function ticksToIsoString(ticks: bigint, tsResolution: number): string {
  return new Date(Math.min(ticksToWholeMilliseconds(ticks, tsResolution), LAST_MILLISECOND)).toISOString();
}

/** Seconds from one capture time to another, negative when `to` is the earlier one. */
export function ticksBetween(from: bigint, to: bigint, tsResolution: number): number {
  return Number(to - from) / tsResolution;
}

/** The ticks in a span of whole seconds. */
export function ticksIn(seconds: number, tsResolution: number): bigint {
  return BigInt(seconds * tsResolution);
}
