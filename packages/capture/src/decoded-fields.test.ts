/*
 * Checks the helpers that read decoded packets by schema position, using one small schema and one
 * object that the tests share. Expected results are written out in full, so a change in null
 * handling, depth limit or search order shows directly.
 */
import { expect, test } from 'vitest';
import {
  at,
  dictGet,
  enumName,
  findEnumName,
  genericNumbered,
  isDict,
  orderedValues,
  pyIndex,
} from './decoded-fields.ts';
import type { DecodedObject, ProtocolSchema } from './types.ts';

const SCHEMA: ProtocolSchema = {
  classes: {
    Unit: {
      fields: { q: 'int', b: 'Unit' },
      order: [
        ['q', 'value'],
        ['b', 'value'],
      ],
    },
  },
  enums: {},
  packet_ids: {},
};
const TEAM = { value: 1, name: 'Bteam' };
/**
 * The fields stand in the opposite order to the schema's, so a result that starts with 3 must come
 * from the schema.
 */
const UNIT: DecodedObject = { $type: 'Unit', b: [TEAM, 7n], q: 3 };

test('values come in the order of the schema', () => {
  expect(orderedValues(UNIT, SCHEMA)).toEqual([3, [TEAM, 7n]]);
  expect(orderedValues({ $type: 'Unit', q: 3 }, SCHEMA)).toEqual([3, null]);
  // Plain objects inherit toString, so that entry fails if the class lookup accepts more than own
  // keys.
  for (const other of [null, 5, 'Unit', [UNIT], TEAM, { $type: 'Other' }, { $type: 'toString' }])
    expect(orderedValues(other, SCHEMA)).toEqual([]);
});

test('elements are taken with and without a check', () => {
  expect([at([1, null], 0), at([1, null], 1), at([1], 5), pyIndex([1, null], 1)]).toEqual([
    1,
    null,
    null,
    null,
  ]);
  expect(() => pyIndex([1, 2], 5)).toThrow(
    expect.objectContaining({ name: 'IndexError', message: 'list index out of range' }),
  );
  expect([{}, TEAM, null, [], new Map(), 'a'].map(isDict)).toEqual([true, true, false, false, false, false]);
  expect([dictGet({ a: 1 }, 'a'), dictGet({ a: 1 }, 'toString')]).toEqual([1, null]);
  expect([TEAM, { value: 3, name: null }, { name: 'x' }, 3, null].map(enumName)).toEqual([
    'Bteam',
    null,
    null,
    null,
    null,
  ]);
});

test('the numbered form names fields by position', () => {
  expect(genericNumbered({ list: [UNIT] }, SCHEMA)).toEqual({
    list: [{ _schema_type: 'Unit', f0: 3, f1: [TEAM, 7n] }],
  });
  let nested: unknown = 1;
  // The records at depths 0 to 12 are copied, 13 in all. The fourteenth sits at depth 13 and is
  // replaced, so the 1 is not reached.
  for (let depth = 0; depth < 14; depth++) nested = { b: nested };
  expect(JSON.stringify(genericNumbered(nested, SCHEMA))).toBe(
    `${'{"b":'.repeat(13)}"<max-depth>"${'}'.repeat(13)}`,
  );
});

test('an enum member is found by name, depth first', () => {
  const names = new Set(['Bteam', 'Cteam']);
  // UNIT is searched to its end before its sibling, so Bteam wins over Cteam.
  expect(findEnumName([{ name: 'other', b: UNIT }, { name: 'Cteam' }], names)).toBe('Bteam');
  expect(findEnumName({ a: 'Bteam' }, names)).toBeNull();
});
