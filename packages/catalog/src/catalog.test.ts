/*
 * Tests the catalog in two ways: over the data files that ship with the application, and over
 * small tables made up for one case. The shipped catalog is built once, when the module loads, and
 * the tests share it, so none of them may change its data. The made-up catalogs take the shipped
 * one's table names, so they follow when a data file is added. Key reading and tier finding are
 * also tested directly, as the lookups rest on them.
 */
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { createCatalog } from './catalog.ts';
import { idKey } from './file-values.ts';
import { loadCatalogData } from './files.ts';
import { findTier } from './find-tier.ts';
import { ICON_KINDS } from './icons.ts';
import { CATALOG_LOCALES } from './locale.ts';
import type { CatalogData, JsonObject } from './types.ts';

const catalog = createCatalog('en');

/** A catalog whose files hold the given tables and nothing else. */
const catalogOf = (files: Partial<Record<keyof CatalogData, JsonObject>>) => {
  // Each file must at least be an empty object: building a catalog reads `data.capabilities.site`
  // at once, which would throw if `capabilities` were undefined.
  const empty = Object.fromEntries(Object.keys(catalog.data).map((name) => [name, {}])) as CatalogData;
  // Both places end in surplus separators on purpose; the icon test below expects them to be
  // trimmed.
  return createCatalog('en', {
    data: { ...empty, ...files },
    iconsDir: 'C:\\orvane\\icons\\',
    iconBaseUrl: 'x://y//',
  });
};

test('an id is looked up by its decimal text at full precision', () => {
  expect([42n, 42, ' 0042 '].map(idKey)).toEqual(['42', '42', '42']);
  // The last id is beyond what a number holds exactly. It stays text and goes through BigInt, so
  // no digit is rounded away.
  expect([-0, '-0', '9007199254740993001'].map(idKey)).toEqual(['0', '0', '9007199254740993001']);
  // `Number` would accept several of these texts, such as "+5" and "0x10", but a key may have only
  // digits after an optional minus sign.
  const noIds = [42.5, Number.NaN, '+5', '1.0', '0x10', '', null, {}];
  expect(noIds.filter((id) => idKey(id) !== null)).toEqual([]);
  expect([1001, 1001n, ' 01001'].map((id) => catalog.unit(id)?.displayName)).toEqual([
    'Alder',
    'Alder',
    'Alder',
  ]);
  expect(['constructor', '__proto__'].map((key) => catalog.strings(key))).toEqual([null, null]);
});

test('the built-in files name and picture everything in each of the eight languages', () => {
  // Each key is a lookup method of the catalog; its row gives the data file, the table inside that
  // file and the icon kind.
  const tables = {
    unit: ['units', 'units', 'unit-small'],
    skill: ['skills', 'skills', 'skill'],
    equipment: ['equipment', 'items', 'equipment'],
    set: ['sets', 'sets', 'set'],
    potential: ['potentials', 'potentials', 'potential'],
    buff: ['buffs', 'buffs', 'buff'],
    breakSkill: ['breakSkills', 'breakSkills', 'break-skill'],
  } as const;
  const names = new Map<string, string>();
  for (const locale of CATALOG_LOCALES) {
    const local = catalog.withLocale(locale);
    for (const [lookup, [file, table, kind]] of Object.entries(tables)) {
      for (const id of Object.keys(local.data[file][table] as object)) {
        const { displayName } = local[lookup as keyof typeof tables](id)!;
        // A lookup falls back to a key such as BUFF_X when it finds no text, so a name of that
        // shape counts as missing.
        if (displayName === '' || /^[A-Z]+_/.test(displayName))
          throw new Error(`${lookup} ${id} has no name in ${locale}`);
        names.set(`${locale} ${lookup} ${id}`, displayName);
        // Icons do not depend on the language, so checking them in one is enough.
        if (locale === 'en' && !existsSync(local.iconFile(kind, id)!))
          throw new Error(`${kind} ${id} has no icon`);
      }
    }
  }
  expect(names.get('en unit 1001')).toBe('Alder');
  expect(names.get('ko unit 1001')).toBe('앨더');
  // Loops over empty tables would pass without checking anything; this asks for more than 4000
  // names, or over 500 per language on average.
  expect(names.size).toBeGreaterThan(8 * 500);
  expect(catalog.iconUrl('unit-portrait', 1001)).toBe('orvane-asset://icons/units/portrait/1001.webp');
  expect(ICON_KINDS.map((kind) => catalog.iconPath(kind, 'nothing'))).toEqual(ICON_KINDS.map(() => null));
});

test('a name that no language has gives way to the next best', () => {
  const bare = catalogOf({
    units: { units: { 1: { assetKey: 'alder' } } },
    sets: { sets: { 7: { name: { en: '' } } } },
    equipment: { items: { 5: { nameKey: 'GEAR_X', setId: 7 } } },
    buffs: { buffs: { 9: { strId: 'BUFF_X', flags: ['barrier'] } } },
    breakSkills: { breakSkills: { 20: { unitId: 1, strId: 'HIGH' }, 3: { unitId: 1, strId: 'LOW' } } },
  });
  expect(bare.unit(1)?.displayName).toBe('alder');
  expect(bare.equipment(5)).toMatchObject({ displayName: 'GEAR_X', set: { displayName: 'Set 7' } });
  expect(bare.buff(9)?.displayName).toBe('BUFF_X');
  // Buff 8 does not exist, which gives null; false is kept for a buff that exists without the
  // flag.
  expect([9, 8].map((id) => bare.buffHasFlag(id, 'barrier'))).toEqual([true, null]);
  expect(bare.buffHasFlag(9, 'immortal')).toBe(false);
  // Break skills 3 and 20 both belong to unit 1, and the higher id wins.
  expect(bare.breakSkillByUnit(1)?.displayName).toBe('HIGH');
});

test('a rating falls in a tier', () => {
  const rows = [{ scoreMin: 0 }, { scoreMin: 25 }, { scoreMin: 50 }];
  // -5 lies below every floor and gets the first row; 49.9 stays in the row from 25, as the next
  // starts at 50. NaN finds no row at all.
  expect([-5, 25, 49.9, 1000, Number.NaN].map((rating) => findTier(rows, rating)?.scoreMin)).toEqual([
    0,
    25,
    25,
    50,
    undefined,
  ]);
  expect(findTier([], 5)).toBeNull();
  // The ceiling is not in the file's row: 1199 is worked out as one less than the next tier's
  // floor, 1200.
  expect(catalog.tier(1000)).toMatchObject({
    key: 'platinum-3',
    groupId: 900,
    scoreMax: 1199,
    rotationBan: true,
  });
  expect(catalog.tier(9999)).toMatchObject({ key: 'eternium-1', scoreMax: null });
  // No group 7 exists, so its list of tiers is empty, and a rating looked up in it finds null.
  expect([catalog.rotationBanApplies(999), catalog.tiers(7), catalog.tier(5, 7)]).toEqual([false, [], null]);
  // A level must match exactly: 2.5 is not rounded to a neighbouring stack.
  expect([4, 5, 2.5].map((level) => catalog.banStack(level)?.level)).toEqual([4, undefined, undefined]);
  expect(catalog.seasons('').length).toBe(catalog.seasons().length);
  expect(new Set(catalog.seasons('PT_RANK').map((season) => season.pvpType))).toEqual(new Set(['PT_RANK']));
});

test('an entry that cannot be read costs itself, not its list', () => {
  const row = { key: 'gold-1', tier: 'gold', division: 1, scoreMin: 800 };
  const damage = { factor: { atk: 1, hp: 0, def: 0, spd: 0 }, hitCount: 1, cooldown: 0 };
  const torn = catalogOf({
    tiers: { rankedGroupId: 9, groups: { 9: { tiers: [{ ...row, scoreMin: '0' }, row] } } },
    pvp: { seasons: [null, { id: 3, pvpType: 'PT_RANK' }] },
    skills: {
      skills: {
        1: {
          unitIds: [1001, 'x'],
          levels: [{ level: 1 }, {}],
          damage: { ...damage, dmgBonusByLevel: [0, 5] },
        },
        2: { damage: { ...damage, dmgBonusByLevel: [null, 5] } },
      },
    },
  });
  // The row whose floor is the text '0' is dropped, while its neighbour stays. An absent
  // `rotationBan` reads as null, not as false.
  expect(torn.tiers()).toMatchObject([{ key: 'gold-1', rotationBan: null }]);
  expect(torn.seasons().map(({ id }) => id)).toEqual([3]);
  expect(torn.skill(1)).toMatchObject({ unitIds: [1001], levels: [{ level: 1 }] });
  // A gap refuses the whole list of bonuses: without the first, each level would get the bonus of the next.
  expect([1, 2].map((id) => torn.skill(id)?.damage?.dmgBonusByLevel)).toEqual([[0, 5], undefined]);
});

test('an icon never lies outside the icons folder', () => {
  const files = [
    'ui/a.webp',
    '../a.webp',
    'ui/../../a.webp',
    '/etc/a',
    'ui\\..\\..\\a',
    'C:a',
    'ui/..a.webp',
    '',
  ];
  // Each path is filed under its index, so the ids that still give a file show which paths were
  // accepted.
  const icons = catalogOf({
    manifest: { entries: Object.fromEntries(files.map((file, index) => [`ui/${index}`, { file }])) },
  });
  // Only indexes 0 and 6 remain. In "..a.webp" the dots merely begin a file name, so it is no step
  // up to the parent folder.
  expect(files.flatMap((_, index) => icons.iconFile('ui', `${index}`) ?? [])).toEqual([
    'C:\\orvane\\icons/ui/a.webp',
    'C:\\orvane\\icons/ui/..a.webp',
  ]);
  expect(icons.iconUrl('ui', '0')).toBe('x://y/ui/a.webp');
  expect([icons.iconUrl('ui', '1'), icons.iconUrl('ui', ''), icons.iconUrl('nothing', '0')]).toEqual([
    null,
    null,
    null,
  ]);
});

test('without a capability table no unit is listed, but the needs are', () => {
  const { capabilities } = loadCatalogData();
  // The loader hands out the same cached object that the shared catalog uses, so `site` is
  // replaced in a copy.
  const bare = catalogOf({ capabilities: { ...capabilities, site: null } });
  expect([bare.capabilities(1001), bare.capabilitiesSource()]).toEqual([null, null]);
  expect(bare.capabilityNeeds()).toHaveLength(35);
  expect(catalog.capabilities(1001)?.[0]).toMatchObject({ need: 'defDown', slot: 'basic' });
  // Null means that the table has no list for the unit, which differs from an empty list.
  expect(catalog.capabilities(1054)).toBeNull();
});

test('the build is described file by file', () => {
  const { files, icons, ...facts } = catalog.describeBuild();
  expect(facts).toMatchObject({ build: 'invented_01_2026_11_18', patchDate: '2026-11-18', locale: 'en' });
  // The manifest is left out because it is described under `icons`. Comparing arrays of pairs also
  // checks the order of the names.
  expect(Object.entries(files).map(([name, { entries }]) => [name, entries > 0])).toEqual(
    Object.keys(catalog.data)
      .filter((name) => name !== 'manifest')
      .map((name) => [name, true]),
  );
  expect(files.units).toMatchObject({ format: 'orvane-catalog/units/1', entries: 49, sources: 2 });
  expect(icons.fileCount).toBe(Object.keys(catalog.data.manifest.entries as object).length);
});
