// Percentiles, and the places to which the figures of the build cards are rounded.

/** The fewest values for which a 25th and a 75th percentile are given. */
export const PERCENTILE_MIN_N = 20;

const SCORE_ROUND = 100_000;

/** Interpolates between the closest ranks of an ascending list; null for an empty one. */
export function percentile(sorted: readonly number[], q: number): number | null {
  const place = (sorted.length - 1) * q;
  const low = sorted[Math.floor(place)];
  const high = sorted[Math.ceil(place)];
  return low === undefined || high === undefined ? null : low + (high - low) * (place - Math.floor(place));
}

export function round1(value: number): number {
  return Math.round(value * 10) / 10;
}

export function round4(value: number): number {
  return Math.round(value * 10_000) / 10_000;
}

export function roundScore(score: number): number {
  return Math.round(score / SCORE_ROUND) * SCORE_ROUND;
}
