// What a benchmark reports: a measured figure, and the figure that it is compared with.

export interface Measurement {
  /** What was done, in a few words. */
  work: string;
  measured: number;
  unit: 'ms' | 'MB' | '%';
  /** The name of another program that read the same input in the same run, or "limit". */
  against: string;
  /** The other program's figure, or the limit itself, in the same unit. */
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
