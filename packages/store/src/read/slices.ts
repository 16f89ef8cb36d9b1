// What is recorded of the evidence slice that a match names.
import type { RecordedSlice } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import { resolveEvidencePath } from '../evidence-paths.ts';
import { idOf } from '../ids.ts';

export interface CommittedSlice {
  path: string;
  /** Both are null when nothing was recorded of the file itself. */
  bytes: number | null;
  sha256: string | null;
}

/** The slice that a match names, even if nothing was recorded of the file; null when the match names none. */
export function committedSlice({ driver, dataDir }: StoreContext, matchId: string): CommittedSlice | null {
  const row = driver
    .prepare<{ evidence_path: string | null; bytes: number | null; sha256: string | null }>(
      `SELECT evidence_path, bytes, sha256 FROM matches
       LEFT JOIN evidence_files AS slice
         ON slice.match_id = matches.match_id AND slice.path = matches.evidence_path
       WHERE matches.match_id = ?`,
    )
    .get(idOf(matchId));
  if (!row?.evidence_path) return null;
  const { evidence_path, bytes, sha256 } = row;
  return { path: resolveEvidencePath(dataDir, evidence_path), bytes, sha256 };
}

/** The size and digest that the slice file should have; null when they were not recorded. */
export function recordedSlice(context: StoreContext, matchId: string): RecordedSlice | null {
  const slice = committedSlice(context, matchId);
  return slice === null || slice.bytes === null ? null : { bytes: slice.bytes, sha256: slice.sha256 };
}
