// What a benchmark reports: a figure, and what it is held to.

export interface Measurement {
  /** What was done, in a few words. */
  work: string;
  measured: number;
  unit: 'ms' | 'kB' | 'MB' | '%';
  /** Another program that did the same input in the same run, or "limit". */
  against: string;
  /** The other program's figure, or the limit itself, in the same unit. */
  reference: number;
  /** The most that the figure may be of the reference. */
  bar: number;
}
