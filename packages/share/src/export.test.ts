import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ShareRecord, ShareRecordInput } from '@orvane/store';
import { afterAll, expect, test } from 'vitest';
import { matchAt, TestSource } from '../../../test/matches-to-share.ts';
import { ContributionChooser } from './contribution-chooser.ts';
import { type ExportOptions, exportBundles, PartialExportError } from './export.ts';
import { TEST_KEYPAIR } from './test-key.ts';
import { validateBundle } from './validate-bundle.ts';

const root = mkdtempSync(join(tmpdir(), 'orvane-export-'));
afterAll(() => rmSync(root, { recursive: true }));

const now = () => new Date('2026-11-19T08:00:00.000Z');
/** Room for one match in each file. */
const ONE_EACH = { maxBytes: 1 };

function exportFrom(source: TestSource, folder: string, changes: Partial<ExportOptions> = {}) {
  const recorded: ShareRecordInput[] = [];
  const record = (input: ShareRecordInput) => {
    recorded.push(input);
    return { id: recorded.length, exportedAt: input.exportedAt } as ShareRecord;
  };
  const path = join(root, folder, 'all.json');
  const exported = exportBundles(new ContributionChooser(source, null), {
    path,
    everything: false,
    appVersion: '0.1.0',
    keypair: TEST_KEYPAIR,
    serverClock: false,
    now,
    record,
    ...changes,
  });
  return { exported, recorded, path };
}

test('a large export makes several bundles, and lists each', async () => {
  const source = new TestSource([matchAt(0), matchAt(1), matchAt(2)]);
  const { exported, recorded } = exportFrom(source, 'parts', ONE_EACH);
  const { parts } = await exported;
  const files = readdirSync(join(root, 'parts'));
  expect(files).toEqual(['all-1-of-3.json', 'all-2-of-3.json', 'all-3-of-3.json']);
  for (const [index, { written }] of parts.entries()) {
    expect(validateBundle(readFileSync(written.path))).toMatchObject({
      ok: true,
      matchIds: [...written.digests.keys()],
    });
    expect(recorded[index]).toMatchObject({ destination: written.path, bundleSha256: written.sha256 });
  }
  expect(parts.flatMap(({ written }) => [...written.digests.keys()])).toEqual([...source.matches.keys()]);
});

test('nothing to export says why', async () => {
  const held = [0, 1].map((hour) => matchAt(hour, { status: 'held' }));
  const source = new TestSource([...held, matchAt(2)]);
  const { exported } = exportFrom(source, 'first');
  for (const { written } of (await exported).parts) {
    for (const [matchId, digest] of written.digests) source.exported.set(matchId, digest);
  }
  await expect(exportFrom(source, 'second').exported).rejects.toMatchObject({
    code: 'nothing-new',
    message: 'No new or changed matches to export: 2 held; 1 unchanged since last shared',
  });
  const invalid = matchAt(3, { holds: ['something new'] });
  await expect(exportFrom(new TestSource([...held, invalid]), 'second').exported).rejects.toMatchObject({
    code: 'nothing-qualifies',
    message: 'No qualifying matches to export: 2 held; 1 invalid',
  });
  await expect(exportFrom(new TestSource([]), 'second').exported).rejects.toThrow(
    /^No qualifying matches to export$/,
  );
  expect(readdirSync(root)).not.toContain('second');
  await expect(exportFrom(source, 'third', { everything: true }).exported).resolves.toMatchObject({
    unchanged: 0,
  });
});

test('only the file that the player named is replaced', async () => {
  const source = new TestSource([matchAt(0), matchAt(1)]);
  const folder = join(root, 'kept');
  mkdirSync(folder);
  const other = join(folder, 'all-2-of-2.json');
  writeFileSync(other, 'mine');
  writeFileSync(join(folder, 'all.json'), 'agreed');
  await expect(exportFrom(source, 'kept', ONE_EACH).exported).rejects.toThrow(`${other} exists already`);
  expect(readdirSync(folder)).toEqual(['all-2-of-2.json', 'all.json']);
  await exportFrom(source, 'kept').exported;
  expect(validateBundle(readFileSync(join(folder, 'all.json'))).ok).toBe(true);
  writeFileSync(join(folder, 'all.evidence.json'), '{}');
  await expect(exportFrom(source, 'kept').exported).rejects.toThrow('all.evidence.json exists already');
});

test('what a killed export left is removed by the next one, and no other file', async () => {
  const source = new TestSource([matchAt(0), matchAt(1)]);
  const { exported, path } = exportFrom(source, 'killed');
  await exported;
  const folder = join(root, 'killed');
  const begun = readFileSync(path).subarray(0, 2_000);
  writeFileSync(join(folder, 'evening.json.4711.tmp'), begun);
  const others = { 'draft.json.4711.tmp': '{"a":1}', 'bundle.json': begun };
  for (const [name, content] of Object.entries(others)) writeFileSync(join(folder, name), content);
  const another = { ...ONE_EACH, path: join(folder, 'more.json') };
  await exportFrom(source, 'killed', another).exported;
  expect(readdirSync(folder)).toEqual([
    'all.json',
    ...Object.keys(others).sort(),
    'more-1-of-2.json',
    'more-2-of-2.json',
  ]);
});

test('a failure leaves no file behind, or tells which ones stand', async () => {
  const source = new TestSource([matchAt(0), matchAt(1), matchAt(2)]);
  const refused = exportFrom(source, 'refused', { ...ONE_EACH, appVersion: '' });
  await expect(refused.exported).rejects.toThrow('Refusing to write an invalid bundle');
  expect(readdirSync(join(root, 'refused'))).toEqual([]);

  let calls = 0;
  const record = () => {
    if (++calls === 2) throw new Error('disk I/O error');
    return {} as ShareRecord;
  };
  const { exported, path } = exportFrom(source, 'partly', { ...ONE_EACH, record });
  const failure = await exported.catch((error: unknown) => error);
  const second = path.replace('.json', '-2-of-3.json');
  expect(failure).toBeInstanceOf(PartialExportError);
  expect(failure).toMatchObject({
    path: second,
    pathWritten: true,
    message: `Export stopped after 1 of 3 files: ${second} was written but could not be recorded (disk I/O error)`,
  });
  expect(readdirSync(join(root, 'partly'))).toEqual(['all-1-of-3.json', 'all-2-of-3.json']);
});
