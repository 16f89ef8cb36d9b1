/*
 * Checks how names are added to gear and units, and how faulty lookup data is refused. The gear
 * cases send one small equipment table through `enrichGear`, and the match case uses the same
 * table again by way of `enrichMatch`. Both functions change their argument in place, so the tests
 * look at the objects they passed in. Error texts are compared in Python's wording, because the
 * match record keeps them.
 */
import { describe, expect, it } from 'vitest';
import { enrichGear, enrichMatch, type NamedGear, parseLookups, pyTitle } from './lookups.ts';

/**
 * Piece 41 is complete, 42 belongs to a set that `sets` does not list, 43 has no set and an
 * unlisted grade, and 44 has a model of null.
 */
const equipment = {
  items: { 41: 5, 42: 99 },
  sets: { 5: { name: { en: 'Gale', ja: '疾風' }, needParts: 4 } },
  itemInfo: {
    41: { model: 'EVENT_BOREAL_TIER_2_NECKLACE', grade: 'legendary' },
    43: { model: 'RING', grade: 'unknown' },
    44: { model: null },
  },
  models: { EVENT_BOREAL_TIER_2_NECKLACE: { name: { en: 'Boreal Pendant' } }, RING: { name: 'Plain Ring' } },
  grades: { legendary: { en: 'Legendary' } },
};

function gear(template_id: NamedGear['template_id']): NamedGear {
  const piece: NamedGear = { template_id };
  enrichGear(piece, equipment);
  return piece;
}

describe('gear', () => {
  const noSet = { id: null, name: null, pieces_required: null };
  // For 41, the slot is the text after the last underscore and the family is the text before
  // `_TIER_`. `RING` has neither mark, so the whole word serves as both. The bigint 42n finds the
  // key `42`, and its set keeps the id 99 without a name.
  it.each([
    [
      41,
      'Boreal Pendant',
      'Necklace',
      'Event Boreal',
      'Legendary',
      { id: 5, name: 'Gale', pieces_required: 4 },
    ],
    [42n, null, null, null, null, { ...noSet, id: 99 }],
    [43, 'Plain Ring', 'Ring', 'Ring', null, noSet],
    [null, null, null, null, null, noSet],
  ])('names the piece %s', (id, name, slot, family, grade, set) => {
    expect(gear(id)).toEqual({ template_id: id, name, slot, family, grade, set });
  });

  it('fails as Python would on a model that is no text and on a table that is no object', () => {
    expect(() => gear(44)).toThrow("'NoneType' object has no attribute 'rsplit'");
    expect(() => enrichGear({ template_id: 1 }, { itemInfo: [] })).toThrow(
      "'list' object has no attribute 'get'",
    );
  });
});

// A digit or hyphen has no case, so the letter after it starts a new word. A first `ß` becomes two
// letters in upper case.
it.each([
  ['BOREAL', 'Boreal'],
  ['TIER 2b', 'Tier 2B'],
  ['ß-straße', 'SS-Straße'],
])('title-cases %s', (text, title) => expect(pyTitle(text)).toBe(title));

it('names units once, shares the entry, and leaves unknown ones alone', () => {
  const character = { name: 'Aria', display_name: 'Aria, the Swift', role: 'attacker' };
  const side = {
    team: 'Ateam',
    units: [{ template_id: 1001, equipment: [{ template_id: 41 }] }, { template_id: 5 }, { raw: null }],
  };
  // The same side stands under `self` and `sides`, as in a freshly built record. `Bteam` has no
  // `units`, which counts as an empty list.
  const record = { self: side, opponent: null, sides: { Ateam: side, Bteam: { raw: 1 } } };
  const enriched = enrichMatch(record as never, { units: { 1001: character }, equipment });
  expect(enriched).toMatchObject({ format: 'dadadureva-match-v0.3', lookup: { source: expect.any(String) } });
  expect(side.units[0]).toMatchObject({ name: 'Aria', display_name: 'Aria, the Swift', character });
  expect(side.units[0]).toHaveProperty('equipment.0.slot', 'Necklace');
  expect(side.units.slice(1)).toEqual([{ template_id: 5 }, { raw: null }]);
});

describe('the lookup files', () => {
  it('give the units and the whole equipment document', () => {
    expect(parseLookups('{"units":{"1":2}}', '{"sets":{}}')).toEqual({
      units: { 1: 2 },
      equipment: { sets: {} },
    });
  });

  // The message of a `SyntaxError` comes from the JavaScript engine, so any text is accepted
  // there.
  it.each([
    ['{}', 'KeyError', "'units'"],
    ['[]', 'TypeError', "'list' object is not subscriptable"],
    ['{', 'SyntaxError', expect.any(String)],
  ])('are refused as %s', (text, name, message) => {
    expect(() => parseLookups(text, '{}')).toThrow(expect.objectContaining({ name, message }));
  });
});
