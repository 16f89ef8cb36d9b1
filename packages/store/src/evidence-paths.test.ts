/*
 * Checks that slice paths of any origin reduce to the file name inside the evidence folder, and
 * that a slice counts as named when either of two tables holds it.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { evidenceNamed, resolveEvidencePath, storedEvidencePath } from './evidence-paths.ts';
import { memoryStore } from './test-matches.ts';

test('a slice is found by its name, wherever the data directory was when it was written', () => {
  const file = join('/data', 'evidence', '7.pcapng');
  // Backslashes and parent folders are dropped alike, because the name is taken by Windows rules,
  // which accept both separators.
  const paths = ['evidence/7.pcapng', file, 'D:\\Old\\evidence\\7.pcapng', '/proc/7.pcapng', '../7.pcapng'];
  for (const path of paths) {
    expect(resolveEvidencePath('/data', path)).toBe(file);
    expect(storedEvidencePath(path)).toBe('evidence/7.pcapng');
  }
});

test('a slice is named as that of a match or of a refused copy', () => {
  const store = memoryStore();
  store.driver.exec(
    `INSERT INTO matches (match_id, schema_version, status, evidence_path, imported_at, updated_at)
     VALUES (1, '', 'held', 'evidence/1.pcapng', '', '');
     INSERT INTO evidence_files VALUES (1, 'evidence/1-2.pcapng', 0, 0, NULL, '')`,
  );
  // Absolute paths match the relative ones stored, since both take the stored form first. Nothing
  // names 2.pcapng.
  const named = ['1.pcapng', '1-2.pcapng', '2.pcapng'].map((name) =>
    evidenceNamed(store, `/data/evidence/${name}`),
  );
  expect(named).toEqual([true, true, false]);
});
