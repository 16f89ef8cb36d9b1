/*
 * Holds the rules for data packs against real and made-up input. The built-in data is turned into
 * a manifest that must be accepted, then a copy of it is damaged piece by piece and each refusal
 * is compared with its message. The rules of the manifest itself are tried on `manifestOf`, which
 * gives a valid manifest with single keys changed, so a complaint can be traced to that change.
 * The tests of the built-in data read the real files on the disk and share one temporary folder,
 * which is removed at the end.
 */
import { cpSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { catalogDataDir } from './files.ts';
import { PACK_CONTENT_FORMATS, packIncompatibility } from './pack-compatibility.ts';
import {
  MANIFEST_KEYS,
  type PackManifest,
  packManifestErrors,
  readPackManifest,
  readPackPointer,
} from './pack-manifest.ts';
import { isPackPath, REQUIRED_PACK_PATHS } from './pack-paths.ts';
import {
  listPackPaths,
  packDirSources,
  packSourceFile,
  readBundledPackRecord,
  readPackBuild,
  readPackFormats,
} from './pack-sources.ts';
import { compareAppVersions } from './versions.ts';

const catalogDir = join(catalogDataDir(), '..');
/**
 * Here the stats and protocol files lie in sibling folders of the catalog, not as in a pack
 * folder, so `packDirSources` cannot give these places.
 */
const builtIn = {
  catalogDir,
  statsFile: join(catalogDir, '../stats/data/catalog.json'),
  protocolDir: join(catalogDir, '../engine/assets/protocol'),
};

/**
 * The list holds exactly the required paths, already sorted, so the default passes each rule. The
 * cast lets a case put in values of the wrong type.
 */
const manifestOf = (changes: Record<string, unknown> = {}): PackManifest =>
  ({
    packFormat: 1,
    sequence: 7,
    createdAt: '2026-11-18T10:00:00Z',
    minAppVersion: '0.1.0',
    commit: null,
    catalogBuild: null,
    patchDate: '2026-11-18',
    formats: PACK_CONTENT_FORMATS,
    files: REQUIRED_PACK_PATHS.map((path) => ({ path, sha256: 'a'.repeat(64), bytes: 1 })),
    ...changes,
  }) as PackManifest;

const file = (path: string, changes: object = {}) => ({ path, sha256: '0'.repeat(64), bytes: 0, ...changes });

describe('the built-in data as a pack', () => {
  const paths = listPackPaths(builtIn);
  const dir = mkdtempSync(join(tmpdir(), 'orvane-pack-'));
  afterAll(() => rmSync(dir, { recursive: true }));

  test('makes a manifest that this build accepts', () => {
    // The real sizes put the built-in data to the test of both byte limits. The manifest rules
    // look only at the form of a hash, so it need not match the file.
    const files = paths.map((path) => file(path, { bytes: statSync(packSourceFile(builtIn, path)).size }));
    const manifest = manifestOf({ ...readPackBuild(builtIn), formats: readPackFormats(builtIn), files });
    // `TextDecoder` drops a leading byte order mark, so these bytes parse. `JSON.parse` would
    // throw on the same text given as a string.
    const text = `\u{feff}${JSON.stringify(manifest)}`;
    expect(readPackManifest(new TextEncoder().encode(text))).toEqual({ ok: true, manifest });
    expect(packIncompatibility(manifest, '0.1.0')).toBeNull();
    expect(paths.length).toBeGreaterThan(500);
    expect(readBundledPackRecord(catalogDir)).toEqual({ sequence: 0, manifestSha256: null });
  });

  // The steps share one copy and build on each other, so their order matters. The skills file is
  // overwritten three times, removed, and put back as `{}`, which is enough for the listing
  // because that looks at paths and not at content.
  test('is refused when a file is foreign, missing or in another format', () => {
    cpSync(catalogDir, join(dir, 'catalog'), {
      recursive: true,
      filter: (path) => !path.includes('node_modules'),
    });
    cpSync(builtIn.protocolDir, join(dir, 'protocol'), { recursive: true });
    // `cpSync` makes the missing `stats` folder itself.
    cpSync(builtIn.statsFile, join(dir, 'stats/catalog.json'));
    const pack = packDirSources(dir);
    // Paths follow the layout of a pack, so two different arrangements on the disk must list
    // alike.
    expect(listPackPaths(pack)).toEqual(paths);

    const skills = join(dir, 'catalog/data/skills.json');
    writeFileSync(skills, '{"format": "orvane-catalog/skills/2"}');
    // The other data files still say 1. The numbers stand in the order in which the files are
    // read.
    expect(() => readPackFormats(pack)).toThrow('the catalog data files are in different formats (1, 2)');
    writeFileSync(skills, '{"format": "orvane-catalog/skills/x"}');
    expect(() => readPackFormats(pack)).toThrow(
      `${skills} has format "orvane-catalog/skills/x", expected orvane-catalog/skills/<n>`,
    );
    writeFileSync(skills, '[]');
    expect(() => readPackFormats(pack)).toThrow(`${skills} is not a JSON object`);
    rmSync(skills);
    expect(() => listPackPaths(pack)).toThrow(`${skills} is missing (catalog/data/skills.json)`);
    const stray = join(dir, 'catalog/icons/notes.txt');
    writeFileSync(stray, '');
    // Without this file the listing would stop at it first, since `catalog/data/` sorts before
    // `catalog/icons/`.
    writeFileSync(skills, '{}');
    expect(() => listPackPaths(pack)).toThrow(
      `${stray} is not a file a pack may carry (catalog/icons/notes.txt)`,
    );
    // With the folder gone no icon is found, but the icon manifest is a required path and is still
    // looked for.
    rmSync(join(dir, 'catalog/icons'), { recursive: true });
    expect(() => listPackPaths(pack)).toThrow('(catalog/icons/manifest.json)');
    // A digest in capitals is dropped without costing the record its number.
    writeFileSync(join(dir, 'pack.json'), `{"sequence": 6, "manifestSha256": "${'F'.repeat(64)}"}`);
    expect(readBundledPackRecord(dir)).toEqual({ sequence: 6, manifestSha256: null });
    for (const damaged of ['{"sequence": 1.5}', '{', '[]']) {
      writeFileSync(join(dir, 'pack.json'), damaged);
      expect(readBundledPackRecord(dir).sequence).toBe(0);
    }
  });

  test('has no file outside its folders', () => {
    // `protocol` lacks the slash of its folder's prefix and `evidence/` is no folder of a pack.
    // The other two begin correctly, so it is `staysInside` that refuses them, with slashes and
    // backslashes alike.
    for (const path of ['catalog/../../secret', 'protocol', 'evidence/a', 'catalog/..\\..\\secret']) {
      expect(() => packSourceFile(builtIn, path)).toThrow(`${path} is not a pack path`);
    }
  });
});

test('a pack carries icons and data files by their exact names', () => {
  const allowed = [
    'catalog/data/raids.json',
    'catalog/icons/units/small/UNIT_A.webp',
    'catalog/icons/ui/a.webp',
    'stats/catalog.json',
  ];
  // `CON` is a Windows device, and the next two differ from known files only in case. Icons lie
  // one or two folders deep, in folders with lowercase names. The trailing line break fails
  // because `$` without the `m` flag matches only at the very end.
  const refused = [
    'catalog/data/CON.json',
    'catalog/data/Units.json',
    'catalog/data/breakskills.json',
    'catalog/icons/Units/a.webp',
    'catalog/icons/a.webp',
    'catalog/icons/a/b/c/d.webp',
    'catalog/icons/../a.webp',
    'catalog/icons/ui/a.webp\n',
    'catalog\\data\\units.json',
    'stats/other.json',
  ];
  expect([...allowed, ...refused].filter(isPackPath)).toEqual(allowed);
});

describe('a manifest', () => {
  test('is told its errors in order: its keys first, then each rule', () => {
    // JavaScript lists integer-like keys first, however the object was written, hence "7" before
    // "x".
    const errors = packManifestErrors({ x: 1, 7: 1 });
    // An absent key is told twice, as missing and by its own rule, which then sees undefined.
    expect(errors).toEqual([
      '$: unexpected key "7"',
      '$: unexpected key "x"',
      ...MANIFEST_KEYS.map((key) => `$: missing "${key}"`),
      '$.packFormat: unknown format undefined; this reader knows 1',
      '$.sequence: must be a positive integer',
      '$.createdAt: is not a valid instant',
      '$.minAppVersion: must be major.minor.patch',
      '$.commit: must be a 40-character commit or null',
      '$.catalogBuild: must be a short string or null',
      '$.patchDate: must be a short string or null',
      '$.formats: must be an object',
      '$.files: must be an array',
    ]);
    expect(packManifestErrors([])).toEqual(['$: must be an object']);
    expect(packManifestErrors(manifestOf())).toEqual([]);
    expect(
      packManifestErrors(manifestOf({ formats: { catalog: 0, icons: 1, stats: 1, units: '' } })),
    ).toEqual(['$.formats.catalog: must be a positive integer', '$.formats.units: must be a short string']);
  });

  test('has values that mean what they say', () => {
    // Each key has the values to accept, then those to refuse. 2 ** 53 is whole but one past the
    // largest safe integer, and 2028 is a leap year. A version part has at most nine digits and no
    // leading zero.
    const cases: Record<string, [unknown[], unknown[]]> = {
      sequence: [
        [1.0, Number.MAX_SAFE_INTEGER],
        [0, -1, 1.5, '1', 2 ** 53],
      ],
      createdAt: [
        ['2026-11-18T10:00:00.5Z', '2028-02-29T23:59:59.999Z'],
        [
          '2026-02-30T10:00:00Z',
          '2026-11-18T24:00:00Z',
          '2026-11-18T10:00:60Z',
          '2026-11-18T10:00Z',
          '2026-11-18T10:00:00.1234Z',
          '2026-11-18T10:00:00z',
          '2026-11-18T10:00:00+00:00',
          1,
        ],
      ],
      minAppVersion: [
        ['1.2.3', '0.0.999999999'],
        ['01.2.3', '1.2', '1.2.3-beta', '1234567890.0.0', '1.2.3\n'],
      ],
      commit: [
        [null, 'a1'.repeat(20)],
        ['A1'.repeat(20), 'a1', undefined],
      ],
      catalogBuild: [
        [null, 'x'.repeat(64)],
        ['', 'x'.repeat(65), 5],
      ],
    };
    for (const [key, [good, bad]] of Object.entries(cases)) {
      const complaints = (value: unknown) => packManifestErrors(manifestOf({ [key]: value }));
      expect(good.flatMap(complaints)).toEqual([]);
      // Exactly one complaint may come. An undefined `commit` is still a key of the object, so it
      // breaks only the rule for its value.
      for (const value of bad) expect(complaints(value)).toEqual([expect.stringContaining(`$.${key}: `)]);
    }
  });

  test('lists its files in order, each once', () => {
    // The bad path at index 1 is not remembered, so index 2 is compared with index 0 and found
    // repeated. 33,554,433 is one byte over the limit for a file.
    const files = [
      file('catalog/icons/ui/b.webp'),
      file('nowhere'),
      file('catalog/icons/ui/b.webp', { sha256: 'F'.repeat(64) }),
      file('catalog/icons/ui/a.webp', { bytes: 33_554_433, extra: 1 }),
      null,
    ];
    // The errors cut off here are about required files that the list lacks.
    expect(packManifestErrors(manifestOf({ files })).slice(0, 7)).toEqual([
      '$.files[1].path: not a path a pack may carry',
      '$.files[2].path: catalog/icons/ui/b.webp is out of order or repeated',
      '$.files[2].sha256: must be 64 lowercase hex characters',
      '$.files[3]: unexpected key "extra"',
      '$.files[3].path: catalog/icons/ui/a.webp is out of order or repeated',
      '$.files[3].bytes: must be an integer from 0 to 33554432',
      '$.files[4]: must be an object',
    ]);
    // 5001 files of 30,000 bytes make 150,030,000, over both limits for the list, though each file
    // is small enough. The padding keeps the paths sorted; as plain text, 10 would come before 2.
    const many = Array.from({ length: 5001 }, (_, index) =>
      file(`catalog/icons/ui/${String(index).padStart(4, '0')}.webp`, { bytes: 30_000 }),
    );
    expect(packManifestErrors(manifestOf({ files: many })).slice(0, 3)).toEqual([
      '$.files: must list 1 to 5000 files',
      '$.files: 150030000 bytes in all, more than 134217728',
      '$.files: missing catalog/data/breakSkills.json',
    ]);
    // Each entry adds a single error, so the listing stops at exactly fifty.
    expect(packManifestErrors(manifestOf({ files: Array(5000).fill(7) }))).toHaveLength(50);
  });

  test('is never read from damaged bytes', () => {
    // The byte 0xff never occurs in UTF-8, so decoding fails; the two texts fail in `JSON.parse`.
    const damaged = [Uint8Array.of(0x22, 0xff, 0x22), '{"packFormat"', ''];
    for (const input of damaged) {
      expect(readPackManifest(input)).toEqual({
        ok: false,
        errors: [expect.stringMatching(/^\$: not valid JSON \(.+\)$/)],
      });
      expect(readPackPointer(input)).toBeNull();
    }
    const pointers = ['{"sequence": 7}', '{"sequence": 7, "x": 1}', '{"sequence": 0}', '[7]', 'null'];
    expect(pointers.map((text) => readPackPointer(text))).toEqual([{ sequence: 7 }, null, null, null, null]);
  });
});

test('a build uses the packs that it can read and is new enough for', () => {
  expect(compareAppVersions('1.2.3-beta', '1.2.3')).toBe(0);
  expect(compareAppVersions('1.2.3+abc', '1.2.3')).toBe(0);
  // The parts are compared as numbers; as text, 10 would come before 9.
  expect(compareAppVersions('1.10.0', '1.9.9')).toBe(1);
  expect(compareAppVersions('0.9.9', '1.0.0')).toBe(-1);
  expect(compareAppVersions('dev', '1.0.0')).toBeNull();
  // This pack is also too new, but formats are looked at before versions, so even the version
  // "dev" does not matter yet.
  const foreign = manifestOf({
    formats: { ...PACK_CONTENT_FORMATS, units: 'other' },
    minAppVersion: '9.0.0',
  });
  expect(packIncompatibility(foreign, 'dev')).toBe(
    'its units format is "other"; this build reads "dadadureva-unit-lookups-v0.3"',
  );
  const newer = manifestOf({ minAppVersion: '9.0.0' });
  expect(packIncompatibility(newer, 'dev')).toBe(`this build's version "dev" cannot be compared with 9.0.0`);
  expect(packIncompatibility(newer, '0.1.0')).toBe('it needs Orvane 9.0.0 or newer; this is 0.1.0');
});
