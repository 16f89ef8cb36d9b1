import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SessionMatch } from '@orvane/engine';
import type { IngestResult } from '@orvane/store';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EvidenceFolder } from './evidence-folder.ts';
import { removeEvidenceFile } from './slice-removal.ts';
import { openPipeline, type TestPipeline } from './test-pipeline.ts';

let at: TestPipeline;
let folder: EvidenceFolder;
const log = vi.fn();
beforeEach(() => {
  at = openPipeline();
  folder = new EvidenceFolder(at.dataDir, at.store, log);
  log.mockClear();
});
afterEach(() => at[Symbol.asyncDispose]());

const write = (matchId: string | null, text: string) =>
  folder.write({
    matchKey: 'match-1',
    matchId,
    bytes: Buffer.from(text),
    packets: 1,
    missingPackets: 0,
    interfaces: [],
  });
const tidy = (path: string | null, status: IngestResult['status'], previous: string | null = null) =>
  folder.tidy({ evidence: { path } } as SessionMatch, { status } as IngestResult, previous);
const files = () => readdirSync(join(at.dataDir, 'evidence')).sort();
const events = () => log.mock.calls.map(([, event]) => event);
/** Has the store name a slice. */
const name = (path: string) =>
  at.store.driver
    .prepare(
      `INSERT INTO matches (match_id, status, evidence_path, schema_version, frames, warnings, holds, issues, imported_at, updated_at)
       VALUES (1, 'complete', ?, '', 0, '[]', '[]', '[]', '', '')`,
    )
    .run(`evidence/${basename(path)}`);

test('a slice takes the first name that is free, and a file that holds it already is used', () => {
  const slices = ['abc', 'other', 'third', 'other'].map((text) => basename(write('77', text)));
  expect(slices).toEqual(['77.pcapng', '77-2.pcapng', '77-3.pcapng', '77-2.pcapng']);
  expect(events()).toEqual(['evidence.written', 'evidence.written', 'evidence.written', 'evidence.reused']);
  // Only a plain number is used as a file name.
  for (const id of [null, '../../77', '7'.repeat(21)])
    expect(basename(write(id, 'abc'))).toBe('unidentified-ba7816bf8f01cfea.pcapng');
  expect(files()).toHaveLength(4);
});

test('only what an import wrote itself and nobody names goes again', () => {
  const kept = write('1', 'kept');
  name(kept);
  tidy(kept, 'duplicate');
  tidy(write('1', 'kept'), 'duplicate');
  tidy(write('1', 'mine'), 'duplicate');
  tidy(write('1', 'mine'), 'conflict');
  expect(files()).toEqual(['1.pcapng']);
  // This file was there before the import.
  writeFileSync(join(at.dataDir, 'evidence/1-2.pcapng'), 'found');
  tidy(write('1', 'found'), 'conflict');
  expect(files()).toEqual(['1-2.pcapng', '1.pcapng']);
  expect(events().filter((event) => !/written|reused/.test(event))).toEqual([
    'evidence.discarded',
    'evidence.discarded',
    'evidence.kept',
  ]);
});

test("an updated match's old slice goes once nothing names it", () => {
  const old = write('1', 'old');
  name(old);
  const next = write('1', 'new');
  tidy(next, 'updated', old);
  expect(existsSync(old)).toBe(true);
  at.store.driver.exec("UPDATE matches SET evidence_path = 'evidence/1-2.pcapng'");
  tidy(next, 'updated', old);
  expect(files()).toEqual(['1-2.pcapng']);
  expect(log).toHaveBeenLastCalledWith('info', 'evidence.replaced', { file: '1.pcapng', by: '1-2.pcapng' });
  // What is no slice is no business of this folder.
  tidy(next, 'updated', at.store.databasePath);
  expect(readFileSync(at.store.databasePath).length).toBeGreaterThan(0);
  expect(log).toHaveBeenLastCalledWith('warn', 'evidence.remove-skipped', {
    file: 'orvane.sqlite',
    reason: 'not named as Orvane names slices',
  });
});

test('only files named like slices are ever deleted', () => {
  const { dataDir } = at;
  const inside = join(dataDir, 'evidence/1.pcapng');
  const outside = at.store.databasePath;
  const foreign = join(dataDir, 'evidence/holiday.pcapng');
  mkdirSync(join(dataDir, 'evidence/2.pcapng'), { recursive: true });
  for (const path of [inside, foreign, join(dataDir, 'evidence/2.pcapng/3.pcapng')]) writeFileSync(path, '');
  const paths = [
    'evidence/1.pcapng',
    'evidence/1.pcapng',
    outside,
    'evidence/../orvane.sqlite',
    foreign,
    'evidence/2.pcapng/3.pcapng',
    'evidence/2.pcapng',
  ];
  expect(paths.map((path) => removeEvidenceFile(dataDir, path).outcome)).toEqual([
    'removed',
    'missing',
    'outside',
    'outside',
    'outside',
    'missing',
    'failed',
  ]);
  expect([inside, outside, foreign].map((path) => existsSync(path))).toEqual([false, true, true]);
});
