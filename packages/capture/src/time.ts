// Capture time: ticks since the Unix epoch, with the ticks per second of the interface that counted them.

/** The last instant that the common text form of four-digit years can name. */
const LAST_MILLISECOND = Date.UTC(9999, 11, 31, 23, 59, 59, 999);

/**
 * Milliseconds with their fraction, to compare moments by. Nanoseconds are too fine for that: the last ones of a
 * millisecond round up.
 */
export function ticksToMilliseconds(ticks: bigint, tsResolution: number): number {
  const perSecond = BigInt(tsResolution);
  return Number(ticks / perSecond) * 1000 + (Number(ticks % perSecond) * 1000) / tsResolution;
}

/** The millisecond that a moment lies in, for texts. The fraction is dropped before it can round up. */
export function ticksToWholeMilliseconds(ticks: bigint, tsResolution: number): number {
  return Number((ticks * 1000n) / BigInt(tsResolution));
}

/** The instant as ISO 8601 text. A damaged capture can name any year: later than 9999 reads as its last millisecond. */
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
