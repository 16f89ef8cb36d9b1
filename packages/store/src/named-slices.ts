// Lists the slices that stored matches name and those that may be deleted, and forgets slices whose files are gone.
import type { StoreContext } from './context.ts';
import { requireId } from './ids.ts';

export interface RetirableSlice {
  matchId: string;
  path: string;
  recordedAt: string;
}

/**
 * The paths of all slices of stored matches, and of those that came with refused copies. A slice whose file was never
 * recorded counts as well when a match names it, or it would be deleted.
 */
export function namedSlicePaths({ driver }: StoreContext): string[] {
  return driver
    .prepare<{ path: string }>(
      `SELECT path FROM evidence_files UNION
       SELECT evidence_path FROM matches WHERE evidence_path IS NOT NULL`,
    )
    .all()
    .map(({ path }) => path);
}

/**
 * The slices that may be deleted, the newest match first. Held matches keep theirs, since newer code may read them. A
 * match whose fight was not read yet keeps the slice that it is read from, but not those of refused copies.
 */
export function listRetirableSlices({ driver }: StoreContext): RetirableSlice[] {
  return driver
    .prepare<RetirableSlice>(
      `SELECT CAST(slice.match_id AS TEXT) AS matchId, slice.path, recorded_at AS recordedAt
       FROM evidence_files AS slice CROSS JOIN matches USING (match_id) LEFT JOIN match_fight_state USING (match_id)
       WHERE status <> 'held' AND (path IS NOT evidence_path OR checked_revision IS NOT NULL)
       ORDER BY slice.match_id DESC, slice.path DESC`,
    )
    .all();
}

/** Forgets a slice whose file is gone; the match stays. */
export function forgetSlice({ driver }: StoreContext, matchId: string, path: string): void {
  const id = requireId(matchId);
  driver.prepare('DELETE FROM evidence_files WHERE match_id = ? AND path = ?').run(id, path);
  driver
    .prepare('UPDATE matches SET evidence_path = NULL WHERE match_id = ? AND evidence_path = ?')
    .run(id, path);
}
