// What a benchmark reports: a measured figure, and the figure that it is compared with.

export interface Measurement {
  /** What was done, in a few words. */
  work: string;
  measured: number;
  unit: 'ms' | 'MB' | '%';
  /** What it is compared with: "limit", or something else that was measured in the same run. */
  against: string;
  /** The limit, or the other figure, in the same unit. */
  reference: number;
  /** The highest allowed ratio of `measured` to `reference`. */
  bar: number;
}

export function withinLimit(
  work: string,
  measured: number,
  limit: number,
  unit: Measurement['unit'] = 'ms',
): Measurement {
  return { work, measured, unit, against: 'limit', reference: limit, bar: 1 };
}
