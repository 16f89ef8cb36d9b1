// What a benchmark reports: a figure, and what it is held to.

export interface Measurement {
  /** What was done, in a few words. */
  work: string;
  measured: number;
  unit: 'ms' | 'MB' | '%';
  /** Another program that did the same input in the same run, or "limit". */
  against: string;
  /** The other program's figure, or the limit itself, in the same unit. */
  reference: number;
  /** The most that the figure may be of the reference. */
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
