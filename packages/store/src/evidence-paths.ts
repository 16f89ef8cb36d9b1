// How an evidence slice is named in the database, and found on the disk. All lie in one folder, which moves with the data
// directory: of a path, whatever system wrote it, only the file's name counts.
import { join, win32 } from 'node:path';
import type { SqliteDriver } from './driver.ts';

/** The folder of the evidence slices inside the data directory. */
export const EVIDENCE_DIR = 'evidence';

/** The form in which the path of a slice is stored. */
export function storedEvidencePath(path: string): string {
  return `${EVIDENCE_DIR}/${win32.basename(path)}`;
}

/** The file that a stored path stands for, whether it exists or not. */
export function resolveEvidencePath(dataDir: string, stored: string): string {
  return join(dataDir, EVIDENCE_DIR, win32.basename(stored));
}

/** Whether the store still names a slice file, as a match's slice or as one kept beside it. */
export function evidenceNamed({ driver }: { driver: SqliteDriver }, path: string): boolean {
  const stored = storedEvidencePath(path);
  const named = driver.prepare(
    `SELECT 1 FROM evidence_files WHERE path = ?
     UNION ALL SELECT 1 FROM matches WHERE evidence_path = ?
     LIMIT 1`,
  );
  return named.get(stored, stored) !== undefined;
}
