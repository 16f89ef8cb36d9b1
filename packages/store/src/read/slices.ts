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

/** Where the slice lies, whether or not anything was recorded of the file. */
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

/** What a file can be held against before it is read as the slice. */
export function recordedSlice(context: StoreContext, matchId: string): RecordedSlice | null {
  const slice = committedSlice(context, matchId);
  return slice === null || slice.bytes === null ? null : { bytes: slice.bytes, sha256: slice.sha256 };
}
