import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  evidenceNamed,
  isInsideEvidenceDir,
  resolveEvidencePath,
  resolveStoredEvidencePath,
  sliceFile,
  storedEvidencePath,
} from './evidence-paths.ts';
import { memoryStore } from './test-matches.ts';

test.each([
  ['linux', '/data', '/data/evidence/m1.pcapng', 'evidence/m1.pcapng'],
  ['linux', '/data', '/data/evidence/a/../b/m1.pcapng', 'evidence/b/m1.pcapng'],
  ['linux', '/data', '/data/EVIDENCE/m1.pcapng', null],
  ['linux', '/data', '/data/evidence', null],
  ['linux', '/data', '/data/evidence-old/m1.pcapng', null],
  ['linux', '/data', '/data/evidence/../m1.pcapng', null],
  ['win32', 'C:\\Data', 'c:\\data\\EVIDENCE\\m1.pcapng', 'evidence/m1.pcapng'],
  ['win32', 'C:\\Data', 'D:\\data\\evidence\\m1.pcapng', null],
] as const)('on %s, below %s, %s is stored as %s', (platform, dataDir, path, stored) => {
  expect(isInsideEvidenceDir(dataDir, path, platform)).toBe(stored !== null);
  expect(storedEvidencePath(dataDir, path, platform)).toBe(stored ?? path);
});

test('a slice is found again after the data directory has moved', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-evidence-'));
  mkdirSync(join(dataDir, 'evidence'));
  const file = join(dataDir, 'evidence', 'm1.pcapng');
  expect(resolveStoredEvidencePath(dataDir, 'evidence/m1.pcapng')).toBe(file);
  expect(resolveEvidencePath(dataDir, 'D:\\Old\\evidence\\m1.pcapng')).toBe('D:\\Old\\evidence\\m1.pcapng');
  writeFileSync(file, '');
  expect(resolveEvidencePath(dataDir, 'D:\\Old\\evidence\\m1.pcapng')).toBe(file);
  expect(resolveEvidencePath(dataDir, '/gone/evidence/m1.pcapng')).toBe(file);
  const paths = ['evidence/m1.pcapng', file, 'D:\\Old\\m1.pcapng', '/proc/m1.pcapng', '../m1.pcapng'];
  expect(paths.map((path) => sliceFile(dataDir, path))).toEqual(Array(5).fill(file));

  const store = memoryStore({ dataDir });
  expect(evidenceNamed(store, dataDir, file)).toBe(false);
  store.driver.exec(
    `INSERT INTO matches (match_id, schema_version, status, evidence_path, imported_at, updated_at)
     VALUES (1, '', 'held', 'evidence/m1.pcapng', '', '')`,
  );
  expect(evidenceNamed(store, dataDir, file)).toBe(true);
  rmSync(dataDir, { recursive: true });
});
