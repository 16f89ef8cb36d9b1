// Records the evidence slice of a match as it lies on the disk, and tells whether a match still lacks its slice.
import { lstatSync } from 'node:fs';
import { sha256Hex } from '@orvane/base';
import { tellsOfNoSlice } from '@orvane/engine';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { resolveEvidencePath } from '../evidence-paths.ts';
import { idOf } from '../ids.ts';
import { textList } from '../json-columns.ts';
import { readSlice } from '../slice-files.ts';

interface SliceFacts {
  bytes: number;
  packets: number;
}

/** Records the slice that a match names. If the same bytes were recorded before, `recorded_at` stays as it was. */
export function recordSlice(
  { driver, dataDir }: StoreContext,
  matchId: bigint,
  path: string,
  { bytes, packets }: SliceFacts,
  now: string,
): void {
  driver
    .prepare(
      `INSERT INTO evidence_files (match_id, path, bytes, packets, sha256, recorded_at)
       VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT (match_id, path) DO UPDATE
       SET bytes = excluded.bytes, packets = excluded.packets, sha256 = excluded.sha256,
         recorded_at = iif(sha256 = excluded.sha256, recorded_at, excluded.recorded_at)`,
    )
    .run(matchId, path, bytes, packets, sliceDigest(dataDir, path), now);
}

/** The SHA-256 of a stored slice; null when the file is gone or cannot be read. */
export function sliceDigest(dataDir: string, path: string): string | null {
  try {
    return sha256Hex(readSlice(resolveEvidencePath(dataDir, path)));
  } catch {
    // A slice that cannot be read is recorded without a digest.
    return null;
  }
}

/**
 * Whether a match still lacks its slice: the match is not stored, its slice file is gone or cut short, or no slice
 * could be written. A slice that was deleted because the player wants to keep fewer does not count as lacking.
 */
export function awaitsSlice({ driver, dataDir }: StoreContext, matchId: SqlInteger | string): boolean {
  const match = driver
    .prepare<{ evidence_path: string | null; warnings: string; bytes: number | null }>(
      `SELECT evidence_path, warnings, bytes FROM matches
       LEFT JOIN evidence_files AS slice
         ON slice.match_id = matches.match_id AND slice.path = matches.evidence_path
       WHERE matches.match_id = ?`,
    )
    .get(idOf(matchId));
  if (!match) return true;
  const { evidence_path: path, bytes } = match;
  if (path === null) return textList(match.warnings).some(tellsOfNoSlice);
  const file = lstatSync(resolveEvidencePath(dataDir, path), { throwIfNoEntry: false });
  return file === undefined || (bytes !== null && file.size !== bytes);
}
