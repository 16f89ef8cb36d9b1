/*
 * Tests loading on a temporary copy of the shipped files, which can be damaged and deleted without
 * harm to the originals. Both tests share the folder, and the first depends on its own order of
 * steps, since the loader keeps its results while the process runs.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { catalogDataDir, catalogDataPresent, catalogIconsDir, loadCatalogData } from './files.ts';
import { loadRaids, readRaids } from './raids.ts';

let dir: string;
let folders: { dataDir: string; iconsDir: string };

beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'orvane-catalog-'));
  folders = { dataDir: join(dir, 'data'), iconsDir: dir };
  cpSync(catalogDataDir(), folders.dataDir, { recursive: true });
  // The loader needs nothing else from the icons folder, so the pictures are not copied.
  cpSync(join(catalogIconsDir(), 'manifest.json'), join(dir, 'manifest.json'));
});

afterAll(() => rmSync(dir, { recursive: true }));

test('files are read once, until they are to be read again', () => {
  expect([catalogDataPresent(), catalogDataPresent(folders)]).toEqual([true, true]);
  const first = loadCatalogData(folders);
  expect(loadCatalogData(folders)).toBe(first);
  const units = join(folders.dataDir, 'units.json');
  const text = readFileSync(units, 'utf8');
  // The keys are file contents; the bare `null` becomes the text "null", which is valid JSON but
  // no object. `toThrow` looks for part of a message, so the parser's own words can be left out.
  const failures = {
    '{"format": "orvane-catalog/unit/1"}': `${units} has format orvane-catalog/unit/1, expected orvane-catalog/units/*`,
    '[]': `${units} is not a catalog file (no format field)`,
    null: `${units} is not a catalog file (no format field)`,
    '{"format"': `${units} is not valid JSON: `,
  };
  for (const [content, message] of Object.entries(failures)) {
    writeFileSync(units, content);
    expect(() => loadCatalogData({ ...folders, reload: true })).toThrow(`@orvane/catalog: ${message}`);
  }
  rmSync(units);
  expect(catalogDataPresent(folders)).toBe(false);
  expect(() => loadCatalogData({ ...folders, reload: true })).toThrow(
    `@orvane/catalog: cannot read ${units}: `,
  );
  // The cache is replaced only after every file has been read, so failed reloads leave the first
  // result in place.
  expect(loadCatalogData(folders)).toBe(first);

  // Only the format's prefix is checked, so another number at its end is accepted.
  writeFileSync(units, text.replace('units/1"', 'units/2"'));
  const second = loadCatalogData({ ...folders, reload: true });
  expect([second.units.format, loadCatalogData(folders) === second]).toEqual([
    'orvane-catalog/units/2',
    true,
  ]);
});

test('the raid lookup may be missing, but not damaged', () => {
  expect(loadRaids()?.raidGroups[10543]?.steps[2]).toMatchObject({
    battleId: 1054303,
    bossTemplateId: 110011,
  });
  expect(loadRaids(dir)).toBeNull();
  const path = join(dir, 'raids.json');
  // Here the whole format must match, so a 2 at the end is refused.
  writeFileSync(path, '{"format": "orvane-catalog/raids/2"}');
  expect(() => loadRaids(dir)).toThrow(
    `@orvane/catalog: cannot read ${path}: not a raid lookup in orvane-catalog/raids/1`,
  );
  expect(() => readRaids('{"format": "orvane-catalog/raids/1", "seasons": {}, "raidGroups": []}')).toThrow(
    'the raid lookup has no "raidGroups" object',
  );
});
