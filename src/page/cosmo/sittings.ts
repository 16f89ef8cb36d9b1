// Attempts as they were played: one sitting after the other, with runs of give-ups folded into one line.
import type { CosmoAttemptRow } from '@orvane/shared';
import { SESSION_GAP_MS } from '../kit/formatters.ts';
import { attemptTime, scored } from './words.ts';

export interface Sitting {
  /** Newest first. */
  rows: CosmoAttemptRow[];
  startAt: number | null;
  endAt: number | null;
  scored: number;
  best: number | null;
}

/** Starts a new sitting after each pause longer than `gap`, in ms. An attempt without a time never starts one. */
export function sittings(rows: readonly CosmoAttemptRow[], gap = SESSION_GAP_MS): Sitting[] {
  const groups: CosmoAttemptRow[][] = [];
  let last: number | null = null;
  for (const row of rows) {
    const at = attemptTime(row);
    const group = groups.at(-1);
    if (group === undefined || (at !== null && last !== null && last - at > gap)) groups.push([row]);
    else group.push(row);
    last = at ?? last;
  }
  return groups.map(sittingOf);
}

function sittingOf(rows: CosmoAttemptRow[]): Sitting {
  const times = rows.flatMap((row) => attemptTime(row) ?? []);
  const scores = rows.filter(scored).map(({ score }) => score);
  return {
    rows,
    startAt: times.length === 0 ? null : Math.min(...times),
    endAt: times.length === 0 ? null : Math.max(...times),
    scored: scores.length,
    best: scores.length === 0 ? null : Math.max(...scores),
  };
}

/** The lines of a sitting: each is one attempt, or several give-ups in a row. */
export function foldGiveUps(rows: readonly CosmoAttemptRow[]): CosmoAttemptRow[][] {
  const lines: CosmoAttemptRow[][] = [];
  for (const row of rows) {
    const line = lines.at(-1);
    if (row.gaveUp && line?.at(-1)?.gaveUp) line.push(row);
    else lines.push([row]);
  }
  return lines;
}
