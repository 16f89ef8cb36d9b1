// Tells what the hold texts and session warnings of a match mean.
import { EVIDENCE_SLICE_INCOMPLETE, holdKind } from '@orvane/engine';
import type { HoldInfo, SliceWarningInfo } from '../types.ts';
import { MATCH_ISSUES, REASON_CONFLICTING_IMPORTS, SIDE_ISSUES } from './stored-record.ts';

/** How a hold text begins if the capture missed the battle's start. All other holds count as drift. */
export const START_NOT_CAPTURED_HOLD = 'start-not-captured:';
/**
 * Among the match's packets is no battle start, or more than one. The player is told the same as of a missed start. But
 * this hold counts as drift, because a changed game may be the reason.
 */
const LOST_START_BUILD_FAILURE = 'build-failure: Capture must contain exactly one battle start';

const KEPT_STATUSES = ['unfinished', 'held'] as const;

export function classifyHold(hold: string): HoldInfo {
  if (hold === REASON_CONFLICTING_IMPORTS || MATCH_ISSUES.some((issue) => issue === hold)) {
    return { source: 'quality', code: hold, side: null };
  }
  for (const side of ['self', 'opponent'] as const) {
    const code = SIDE_ISSUES.find((issue) => hold === `${side}_${issue}`);
    if (code) return { source: 'quality', code, side };
  }
  if (hold.startsWith(LOST_START_BUILD_FAILURE)) return { source: 'engine', kind: 'start-not-captured' };
  const kind = holdKind(hold);
  return kind ? { source: 'engine', kind } : { source: 'unknown' };
}

/** What an incomplete-slice warning says; null for any other warning. */
export function classifySessionWarning(warning: string): SliceWarningInfo | null {
  if (!warning.startsWith(EVIDENCE_SLICE_INCOMPLETE)) return null;
  const code = 'evidence-slice-incomplete';
  const reason = warning.slice(EVIDENCE_SLICE_INCOMPLETE.length).replace(/^:\s*/, '').trim();
  const packets = Number(/^([0-9]+) packet\(s\) no longer buffered$/.exec(reason)?.[1]);
  if (Number.isSafeInteger(packets)) return { code, variant: 'evicted', packets };
  const kept = /^the slice kept is the stored (\w+) observation's; this \w+ one's was not written$/.exec(
    reason,
  );
  const status = KEPT_STATUSES.find((known) => known === kept?.[1]);
  if (status) return { code, variant: 'kept-earlier', status };
  return { code, variant: 'other', detail: reason || warning };
}
