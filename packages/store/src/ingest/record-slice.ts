// Records the evidence slice of a match as it lies on the disk.
import { createHash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import type { StoreContext } from '../context.ts';
import { resolveEvidencePath, resolveStoredEvidencePath } from '../evidence-paths.ts';
import { readSlice } from '../slice-files.ts';

interface SliceFacts {
  bytes: number;
  packets: number;
}

/** What was recorded of a slice before. */
export interface SliceRecord {
  sha256: string | null;
  recorded_at: string;
}

/** Records the slice that a match names. The same file with the same bytes keeps the time it was first recorded. */
export function recordSlice(
  { driver, dataDir }: StoreContext,
  matchId: bigint,
  path: string,
  { bytes, packets }: SliceFacts,
  now: string,
  before: SliceRecord | undefined,
): void {
  const sha256 = sliceDigest(dataDir, path);
  const unchanged = before !== undefined && sha256 !== null && before.sha256 === sha256;
  driver
    .prepare(
      `INSERT OR REPLACE INTO evidence_files (match_id, path, bytes, packets, sha256, recorded_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    .run(matchId, path, bytes, packets, sha256, unchanged ? before.recorded_at : now);
}

/** Whether a match's slice lies on the disk. One of another size than recorded was cut short, or is another match's. */
export function sliceStands({ driver, dataDir }: StoreContext, matchId: bigint, path: string): boolean {
  const recorded = driver
    .prepare<{ bytes: number | null }>('SELECT bytes FROM evidence_files WHERE match_id = ? AND path = ?')
    .get(matchId, path);
  const file = lstatSync(resolveEvidencePath(dataDir, path), { throwIfNoEntry: false });
  return file?.isFile() === true && file.size === (recorded?.bytes ?? file.size);
}

/** The SHA-256 of a stored slice; null when the file is gone or cannot be read. */
export function sliceDigest(dataDir: string, path: string): string | null {
  try {
    const file = readSlice(resolveStoredEvidencePath(dataDir, path));
    return createHash('sha256').update(file).digest('hex');
  } catch {
    // The record says so by its missing digest.
    return null;
  }
}
