/*
 * Runs stored matches through the decorating and coverage code and checks what comes out, also
 * where the catalog or the stat data has gaps or damage. Most tests take a fresh fixture, change
 * it, and decorate it with one shared English view. The data pack tests walk a document for its
 * places, damage one place at a time in a copy, and open a match with that copy. The stat catalog
 * is not handed over as an argument but is shared state, so a hook puts the bundled one back after
 * each test.
 */
import { type CatalogData, createCatalog, type JsonObject, loadCatalogData } from '@orvane/catalog';
import { statCatalog, statCatalogErrors, useStatCatalog } from '@orvane/stats';
import type { MatchDetail } from '@orvane/store/types';
import { afterEach, describe, expect, test } from 'vitest';
import { createCatalogView, emptyCatalogView } from './catalog-view.ts';
import { buildDraftCoverage, sideCoverage } from './coverage.ts';
import { decorateDetail, decorateSummary } from './decorate.ts';
import { storedGear, storedMatch, storedUnit } from './test-match.ts';

const view = createCatalogView(createCatalog('en'));
const facts = { selfRating: 2000, ratingDelta: 12 };

describe('an opened match', () => {
  test('has names, pictures and sheets, and its row says the same', () => {
    // Each list pairs an entry that the classifiers know with one that they don't, so both
    // outcomes show below.
    const stored = storedMatch({
      holds: ['conflicting_imports', 'new'],
      capture: {
        ...storedMatch().capture,
        warnings: ['evidence slice incomplete: 3 packet(s) no longer buffered', 'late'],
      },
    });
    // Taken before decorating, so that a change made in place to the stored match would show in
    // the comparison below.
    const before = structuredClone(stored);
    const match = decorateDetail(stored, view, facts, ['rival']);
    expect(match).toMatchObject(decorateSummary(stored, view, facts, ['rival']));
    expect(stored).toEqual(before);
    expect(match).toMatchObject({ ratingDelta: 12, selfRating: 2000 });
    // Both info lists keep the order and length of their source, as the page pairs them by index:
    // an unknown hold becomes an object with source "unknown", an unknown warning becomes null.
    expect(match.holdInfo).toEqual([
      { source: 'quality', code: 'conflicting_imports', side: null },
      { source: 'unknown' },
    ]);
    expect(match.capture.warningInfo).toEqual([
      { code: 'evidence-slice-incomplete', variant: 'evicted', packets: 3 },
      null,
    ]);
    // The row's sides and the opened sides are decorated by separate calls, so the tags must
    // arrive in both.
    expect(
      [match.self, match.opponent, match.sides.self, match.sides.opponent].map((side) => side.tags),
    ).toEqual([[], ['rival'], [], ['rival']]);
    expect(match.rotation.entries).toMatchObject([{ gameId: 1021, level: 2, name: 'Poppy' }]);
    const { units, breakSkill, preBan } = match.sides.self;
    expect([breakSkill?.name, preBan?.name]).toEqual(['Twilight Veil', 'Juniper']);
    expect(units[0]!.skills.map(({ slot, level }) => [slot, level])).toEqual([
      ['basic', 7],
      ['special', 8],
      ['hyper', 9],
      ['astand', 4],
    ]);
    // Searches the whole result at any depth: the player's uid must not reach the page.
    expect(JSON.stringify(match)).not.toContain(stored.self.uid);
  });

  test('of which the player had no known team gives neither side their rating', () => {
    const match = decorateDetail(storedMatch({ selfTeam: null }), view, facts);
    expect(match).toMatchObject({ selfRating: null, ratingDelta: 12 });
    // The rating in a sheet's rotation part comes from the side's context: null for the player
    // here, while the opponent keeps the stored 3058.
    const [own, opponent] = [match.sides.self, match.sides.opponent].map(
      (side) => side.units[1]!.sheet.rotation,
    );
    expect([own?.reason?.code, own?.rating, opponent?.rating]).toEqual([
      'sheet.rotation.no-rating',
      null,
      3058,
    ]);
  });

  test('shows the recorded names of what the catalog lacks', () => {
    const stored = storedMatch();
    const [weapon, gloves, ...others] = storedGear();
    // Ids 1 and 2 are in no catalog. The weapon keeps its recorded set, which is still found by
    // its id; set 99 is unknown too, so the gloves end with no set at all.
    const equipment = [
      { ...weapon!, templateId: 1 },
      { ...gloves!, templateId: 2, setId: 99, mainStat: null },
      ...others,
    ];
    stored.sides.self.units = [storedUnit(7, { equipment })];
    stored.sides.self.breakSkill = { skillId: 0, level: 0 };
    stored.sides.opponent = { ...stored.sides.opponent, units: [], breakSkill: null };
    const { self, opponent } = decorateDetail(stored, view, facts).sides;
    const [unit] = self.units;
    expect(unit).toMatchObject({ name: 'recorded 7', title: null, class: null, portrait: null, skills: [] });
    expect(unit!.equipment.slice(0, 3)).toMatchObject([
      { name: 'recorded Weapon', set: { id: 5, name: 'Attack Set' }, icon: null },
      { name: 'recorded Gloves', set: null, mainStat: null },
      { name: expect.stringMatching(/Armor$/), grade: 'legendary' },
    ]);
    expect(unit!.sheet.holds[0]?.issue.code).toBe('sheet.hold.character-missing.issue');
    expect(unit!.gearDamage.unavailable?.code).toBe('sheet.readout.no-skill-facts');
    expect(self.breakSkill).toMatchObject({ skillId: 0, name: null, domain: null });
    // Looks for the key itself, since a side without units must lack the field and not carry it as
    // undefined.
    expect([opponent.breakSkill, 'coverage' in opponent]).toEqual([null, false]);
  });

  test('without values that the protocol has no name for has none', () => {
    // Takes the field out altogether, which the type forbids, hence the cast below.
    const { unnamedValues: _, ...stored } = storedMatch();
    const none = { battleType: null, winner: null, battleEndReason: null };
    expect(decorateSummary(stored as MatchDetail, view, facts).unnamedValues).toEqual(none);
  });

  test('comes out whole without any catalog', () => {
    const match = decorateDetail(storedMatch(), emptyCatalogView(), facts);
    const [unit] = match.sides.self.units;
    expect(unit).toMatchObject({ name: 'recorded 1015', portrait: null, sheet: { held: false } });
    expect(match.sides.self.coverage).toMatchObject({
      available: false,
      covered: [],
      lacking: [],
      removed: null,
    });
    // The units are counted before the capability table is asked for, so the four appear even
    // though nothing could be worked out.
    expect(match.sides.self.coverage?.counted).toHaveLength(4);
  });
});

test('draft coverage tells what the banned unit would have added', () => {
  const { self } = storedMatch().sides;
  // Unit 1054 has a name in the catalog but no capabilities, so it is counted and also listed as
  // unknown.
  const coverage = buildDraftCoverage(
    { ...self, units: [...self.units.slice(0, 3), storedUnit(1054)] },
    view,
  );
  expect(coverage.counted.map(({ name }) => name)).toEqual(['Linden', 'Poppy', 'Saffron', 'Alder (Formal)']);
  expect(coverage.unknown.map(({ templateId }) => templateId)).toEqual([1054]);
  // Each need belongs in one of the three lists, so a need that was dropped or listed twice would
  // change the sum.
  expect(coverage.covered.length + coverage.formDependent.length + coverage.lacking.length).toBe(35);
  expect(coverage.removed).toMatchObject({ unit: { name: 'Iris' }, known: true });
  const { lost } = coverage.removed!;
  expect(lost.length).toBeGreaterThan(0);
  // A need that the fielded units already cover is no loss, so the lost needs must all be among
  // the lacking ones.
  expect(coverage.lacking).toEqual(expect.arrayContaining(lost.map(({ need }) => need)));

  // Relies on the last roster entry being the banned one. Without capabilities it is still
  // reported, but as not known, whereas a roster without a ban gives null.
  const banned = { ...self.roster.at(-1)!, templateId: 1054 };
  expect(buildDraftCoverage({ ...self, roster: [banned] }, view).removed).toMatchObject({
    known: false,
    lost: [],
  });
  expect(buildDraftCoverage({ ...self, roster: [] }, view).removed).toBeNull();
  expect(sideCoverage({ ...self, units: [] }, view)).toEqual({});
});

describe('a data pack', () => {
  // Held from before the first swap, so the hook restores this very object.
  const bundled = statCatalog;
  afterEach(() => useStatCatalog(bundled));

  /** Whether a key names one of a table's entries: an id, a code or a picture. */
  const isEntry = (value: object, key: string) => !Array.isArray(value) && /^[0-9]+$|^[A-Z]+_|\//.test(key);

  /** The places of a document, a "*" standing for all entries of a table. */
  function placesOf(value: unknown, path: string[] = [], places = new Set<string>()): Set<string> {
    if (path.length > 0) places.add(path.join('/'));
    if (typeof value !== 'object' || value === null) return places;
    for (const [key, inner] of Object.entries(value)) {
      // The first entry of a list stands for all entries, and the Japanese text for all languages.
      if (Array.isArray(value) ? key !== '0' : 'ja' in value && key !== 'ja') continue;
      // A table key that holds a slash counts as an entry and turns into "*", so the joined path
      // can be split at "/" again.
      placesOf(inner, [...path, isEntry(value, key) ? '*' : key], places);
    }
    return places;
  }

  // Copies only the objects along the path and shares the rest, so the source document stays whole
  // for the next round. A "*" damages all matching entries at once.
  function broken(value: unknown, [step, ...rest]: string[], damage: unknown): unknown {
    if (step === undefined) return damage;
    // Entries of one table may differ in shape; one that ends before the path does is left as it
    // is.
    if (typeof value !== 'object' || value === null) return value;
    // The step is used up without being compared, since placesOf lists only index 0 of a list.
    if (Array.isArray(value))
      return value.map((entry, index) => (index === 0 ? broken(entry, rest, damage) : entry));
    return Object.fromEntries(
      Object.entries(value).map(([key, inner]) => [
        key,
        key === step || (step === '*' && isEntry(value, key)) ? broken(inner, rest, damage) : inner,
      ]),
    );
  }

  const textual = new Set(['name', 'title', 'displayName', 'label', 'desc', 'effect', 'icon', 'class']);

  /** The page can show a text or nothing, but no object. */
  function checkTexts(value: unknown): void {
    if (typeof value !== 'object' || value === null) return;
    for (const [key, inner] of Object.entries(value)) {
      if (textual.has(key) && inner !== null && typeof inner !== 'string')
        throw new Error(`${key} is no text`);
      checkTexts(inner);
    }
  }

  const match = storedMatch();
  // Shortens the fixture's own lists in place, so each of the many openings below decorates one
  // unit a side.
  for (const side of [match.sides.self, match.sides.opponent]) side.units.length = 1;

  /** Does what a start and the opening of a match do. */
  function open(data: CatalogData): void {
    // Opened in Japanese because placesOf follows only the Japanese text of an entry; damage there
    // would go unseen in another language.
    const packed = createCatalogView(createCatalog('ja', { data }));
    checkTexts([packed.info(), packed.terms('ko'), packed.tierMarks(), decorateDetail(match, packed, facts)]);
  }

  test('with any of its entries damaged neither stops a start nor a match from opening', () => {
    const data = loadCatalogData();
    let tried = 0;
    for (const [name, document] of Object.entries(data)) {
      for (const place of placesOf(document)) {
        // The first stands for a value that is gone, the second for a localized text with a number
        // and an object where its words belong.
        for (const damage of [null, { en: 5, ja: {} }]) {
          const damaged = { ...data, [name]: broken(document, place.split('/'), damage) as JsonObject };
          try {
            open(damaged);
          } catch (error) {
            // Names the damaged place, and keeps the original error as the cause.
            throw new Error(`${name} ${place} as ${JSON.stringify(damage)}`, { cause: error });
          }
          tried++;
        }
      }
    }
    // Guards against a walk that finds hardly any places, with which the loops would pass without
    // testing much.
    expect(tried).toBeGreaterThan(300);
  });

  test('with a damaged stat catalog still opens a match', () => {
    let tried = 0;
    for (const place of placesOf(bundled)) {
      const damaged = broken(bundled, place.split('/'), null) as typeof bundled;
      // Damage that the check reports is skipped; only what it lets through has to open a match.
      if (statCatalogErrors(damaged).length > 0) continue;
      useStatCatalog(damaged);
      open(loadCatalogData());
      tried++;
    }
    expect(tried).toBeGreaterThan(20);
  });
});
