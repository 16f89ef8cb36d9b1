// Decides what to do with another capture's copy of an attempt that is stored already.
import type { AttemptRow } from './attempt-row.ts';

/**
 * "merge" joins the two halves of an attempt. "replace" puts the new copy in the place of the stored one. So does
 * "frames", but the attempt keeps its account, its conflict mark and its content hash, by which its first copy is
 * recognised whatever later copies say.
 */
type CopyAction = 'duplicate' | 'conflict' | 'replace' | 'frames' | 'merge';

/** Two copies of one attempt are in conflict when both know one of these and differ in it. */
const FACT_COLUMNS = ['score', 'turns', 'cleared', 'battle_id', 'raid_group'] as const;

export function decide(stored: AttemptRow, incoming: AttemptRow): CopyAction {
  if (stored.content_hash === incoming.content_hash || stored.frames_hash === incoming.frames_hash) {
    return 'duplicate';
  }
  if (FACT_COLUMNS.some((column) => contradict(stored[column], incoming[column]))) return 'conflict';
  if (stored.status !== incoming.status) {
    if (stored.status === 'complete') return 'duplicate';
    // Without a complete copy, one lacks the end and the other has nothing but the end.
    return incoming.status === 'complete' ? 'replace' : 'merge';
  }
  if (!isBetter(stored, incoming)) return 'duplicate';
  // A joined attempt has the hash of its two halves together, by which no copy is recognised.
  return stored.status === 'complete' && !hasWarning(stored, 'joined') ? 'frames' : 'replace';
}

function contradict(a: number | null, b: number | null): boolean {
  return a !== null && b !== null && a !== b;
}

/** The first difference decides, so that a copy with less of the attempt never takes the place of one with more. */
function isBetter(stored: AttemptRow, incoming: AttemptRow): boolean {
  const [storedGap, incomingGap] = [hasWarning(stored, 'capture-gap'), hasWarning(incoming, 'capture-gap')];
  if (storedGap !== incomingGap) return storedGap;
  if (stored.frames !== incoming.frames) return incoming.frames > stored.frames;
  return incoming.undecodable_frames < stored.undecodable_frames;
}

export function hasWarning(row: AttemptRow, warning: string): boolean {
  return warningsOf(row).includes(warning);
}

export function warningsOf({ warnings }: AttemptRow): string[] {
  return JSON.parse(warnings) as string[];
}
