// One row of a comparison of two builds, and what it says of them.
import type { ReactNode } from 'react';

/** Whether two things differ, or cannot be compared. */
export interface Verdict {
  differs: boolean;
  unknown: boolean;
}

export const SAME: Verdict = { differs: false, unknown: false };
export const DIFFERS: Verdict = { differs: true, unknown: false };
export const UNKNOWN: Verdict = { differs: false, unknown: true };

export const verdict = (differs: boolean): Verdict => (differs ? DIFFERS : SAME);

export interface CompareRow extends Verdict {
  key: string;
  label: ReactNode;
  left: ReactNode;
  right: ReactNode;
  /** The row cannot be compared, as the slot of a piece of gear is unknown. */
  slotUnknown?: boolean;
  /** The row cannot be compared, as the id of a potential is unknown. */
  idUnknown?: boolean;
}

export interface CompareGroup {
  key: string;
  title: string;
  rows: CompareRow[];
}
