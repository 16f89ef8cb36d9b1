/*
 * Checks that a faulty stat catalog is either refused by `statCatalogErrors` or handled entry by
 * entry, without wrong figures. The first tests compare the error messages; the next one swaps the
 * catalog in force and puts it back. The rest damage a test catalog one place at a time, send it
 * through `sheetOf` and look at the ranked sheet. The loops among them change one catalog in
 * place, so each round must restore its entry before the next begins.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { statCatalog, statCatalogErrors, useStatCatalog } from './catalog.ts';
import { gearDamageReadout } from './gear-damage.ts';
import { reconstructRanked } from './ranked-sheet.ts';
import { potentialRows } from './sheet-figures.ts';
import { holdCode } from './sheet-holds.ts';
import { unitFromDetail } from './sheet-unit.ts';
import { gear, statLine, storedUnit, testCatalog } from './test-units.ts';
import type { RankedSheet, SkillDamageFact, StatCatalog } from './types.ts';

const RANKED = 'NBT_PVP_RANK_DUAL';
const LACKS = 'lacks class, element, stats or statPerLevel';

describe('the check of a catalog', () => {
  test.each([[null], [[]], [7], ['{}']])('%j is no object', (value) => {
    expect(statCatalogErrors(value)).toEqual(['not a JSON object']);
  });

  test('lists every part that an empty object lacks', () => {
    expect(statCatalogErrors({})).toEqual([
      'version is undefined; this code reads 1',
      'revision must be a non-empty string',
      'favorStatsPerLevel must be an array',
      'equipment must hold items and sets',
      'potentials must be an object',
      'characters must be a non-empty object',
    ]);
  });

  // Each change replaces a whole top-level part of a sound catalog. The last row has three faulty
  // characters but expects one message, for 1001: integer-like keys are enumerated first and in
  // ascending order, so 1001 leads although it is written last.
  test.each<[object, string[]]>([
    [{}, []],
    [{ version: 2 }, ['version is 2; this code reads 1']],
    [{ version: '1' }, ['version is "1"; this code reads 1']],
    [{ equipment: { items: {}, sets: [] } }, ['equipment must hold items and sets']],
    [{ characters: {} }, ['characters must be a non-empty object']],
    [
      { characters: { x: 1, 1002: {}, 1001: { class: '', element: '', stats: {} } } },
      [`characters.1001 ${LACKS}`],
    ],
  ])('%j gives %j', (changes, errors) => {
    expect(statCatalogErrors({ ...testCatalog(), ...changes })).toEqual(errors);
  });

  test('the built-in catalog passes', () => {
    expect(statCatalogErrors(statCatalog)).toEqual([]);
  });
});

describe('the catalog in force', () => {
  const builtIn = statCatalog;
  // The catalog in force is shared by the whole module, so it must be put back for later tests.
  // `builtIn` holds the first one, since the import itself may by then show the replacement.
  afterEach(() => useStatCatalog(builtIn));

  test('is read at the moment of the call', () => {
    useStatCatalog(testCatalog());
    expect(reconstructRanked(unitFromDetail(storedUnit()), RANKED)).toMatchObject({
      status: 'candidate',
      revision: '0123456789abcdef',
    });
  });
});

describe('a catalog with a broken entry', () => {
  const stored = storedUnit({
    limitBreak: 2,
    favor: 30,
    potentials: [
      { potentialId: 20001, level: 3 },
      { potentialId: 20002, level: 1 },
    ],
    equipment: [
      gear('Weapon', 21, 5, statLine(14, 800)),
      gear('Gloves', 22, 5),
      gear('Armor', 23, 5),
      gear('Shoes', 24, 5),
      gear('Necklace', 15, 5),
      gear('Ring', 12, 1),
    ],
  });
  const fact: SkillDamageFact = {
    slot: 'basic',
    factor: { atk: 9000, hp: 0, def: 0, spd: 0 },
    target: null,
    hitCount: 1,
    cooldown: 0,
    dmgBonusByLevel: [0],
    level: null,
  };
  const sheetOf = (catalog: StatCatalog): RankedSheet => {
    const unit = unitFromDetail(stored, { catalog });
    // The results of these two calls are not used: they run so that an error thrown on a damaged
    // catalog fails the test.
    potentialRows(unit, catalog);
    gearDamageReadout(unit, RANKED, [fact], catalog);
    return reconstructRanked(unit, RANKED, catalog);
  };

  /** Every entry of a document at any depth, with the record or list that holds it. */
  function* entriesWithin(
    value: object,
    path = '',
  ): Generator<{ holder: Record<string, unknown>; key: string; at: string }> {
    const holder = value as Record<string, unknown>;
    for (const key of Object.keys(value)) {
      const at = `${path}.${key}`;
      yield { holder, key, at };
      const inner = holder[key];
      if (typeof inner === 'object' && inner !== null) yield* entriesWithin(inner, at);
    }
  }

  test('is refused, holds the sheet or leaves its figures alone, and never fails it', () => {
    const catalog = testCatalog();
    const sound = sheetOf(catalog).result?.values;
    expect(sound?.atk).toBeGreaterThan(0);
    const outcomes = { refused: 0, held: 0, alike: 0 };
    for (const { holder, key, at } of [...entriesWithin(catalog)]) {
      const kept = holder[key];
      // A string becomes a number and anything else a string, so the new value is always of
      // another type than the old one.
      holder[key] = typeof kept === 'string' ? 7 : 'broken';
      if (statCatalogErrors(catalog).length > 0) outcomes.refused++;
      else {
        const { result } = sheetOf(catalog);
        if (result === null) outcomes.held++;
        else {
          expect(result.values, at).toEqual(sound);
          outcomes.alike++;
        }
      }
      holder[key] = kept;
    }
    // Shows that the loop put everything back; a part left broken would have spoiled the rounds
    // after it.
    expect(sheetOf(catalog).result?.values).toEqual(sound);
    // Each of the three outcomes must occur more than ten times, so the test cannot pass by, say,
    // refusing every catalog.
    expect(Math.min(...Object.values(outcomes))).toBeGreaterThan(10);
  });

  test('or without one never gives a figure that is no number', () => {
    const catalog = testCatalog();
    for (const { holder, key, at } of [...entriesWithin(catalog)]) {
      const kept = holder[key];
      // A list has no gaps in JSON.
      if (Array.isArray(holder)) holder[key] = null;
      else delete holder[key];
      if (statCatalogErrors(catalog).length === 0) {
        // A held sheet has no result and gives an empty list, which passes the check below: having
        // no figures is allowed, a figure such as NaN is not.
        const values = Object.values(sheetOf(catalog).result?.values ?? {});
        expect(values.every(Number.isFinite), at).toBe(true);
      }
      holder[key] = kept;
    }
  });

  // The code tells how much was lost. Without `passiveStatsByStar` the character is still read,
  // with an empty list in its place, and the hold is `star-level`; without `atk` the whole entry
  // counts as missing.
  test.each<[string, (catalog: StatCatalog) => object, string, string]>([
    ['a character', ({ characters }) => characters[1001]!, 'passiveStatsByStar', 'star-level'],
    ['a character’s stats', ({ characters }) => characters[1001]!.stats, 'atk', 'character-missing'],
    ['a potential', ({ potentials }) => potentials[20001]![3]!, 'stats', 'potential-unmapped'],
    ['a potential', ({ potentials }) => potentials[20001]![3]!, 'unsupportedTypes', 'potential-unmapped'],
    ['a set', ({ equipment }) => equipment.sets[5]!, 'stats', 'set-mapping'],
    ['a set', ({ equipment }) => equipment.sets[5]!, 'needParts', 'set-mapping'],
  ])('%s without its part holds the sheet', (_, holderOf, part, code) => {
    const catalog = testCatalog();
    delete (holderOf(catalog) as Record<string, unknown>)[part];
    // The gap must get past the outline check, or the hold would not show that the entry itself is
    // checked when it is read.
    expect(statCatalogErrors(catalog)).toEqual([]);
    expect(sheetOf(catalog).issues.map((issue) => holdCode(issue)?.code)).toEqual([code]);
  });
});
