// Turns the path of an evidence slice into the form that is stored, and back. Only the file's name counts: all slices
// lie in one folder, which may be moved with the data directory, also to another system.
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

/** Whether the store still names a slice file, either as the slice of a match or as that of a refused copy. */
export function evidenceNamed({ driver }: { driver: SqliteDriver }, path: string): boolean {
  const stored = storedEvidencePath(path);
  const named = driver.prepare(
    `SELECT 1 FROM evidence_files WHERE path = ?
     UNION ALL SELECT 1 FROM matches WHERE evidence_path = ?
     LIMIT 1`,
  );
  return named.get(stored, stored) !== undefined;
}
