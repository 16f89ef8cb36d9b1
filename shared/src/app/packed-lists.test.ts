import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { columnsOf, recordsIn } from './packed-lists.ts';

const written = (value: unknown) => JSON.parse(JSON.stringify(value));

test('records written in columns are the same again', async () => {
  const text = fc.constantFrom(null, 'a', 'b', 'c');
  const unit = fc.record({ id: fc.integer(), name: text });
  const record = fc.record({ own: fc.string(), text, units: fc.array(unit), rest: fc.jsonValue() });
  await fc.assert(
    fc.property(fc.array(record), (records) => {
      expect(recordsIn(written(columnsOf(records)))).toEqual(written(records));
    }),
  );
});

test('lists of anything but like records are left alone', () => {
  const lists = [
    [1],
    [null],
    [[]],
    [{ a: 1 }, { b: 1 }],
    [{ a: 1 }, { a: 1, b: 2 }],
    [{ a: undefined }],
    [new Date()],
    [JSON.parse('{"__proto__":1}')],
  ];
  expect(lists.map(columnsOf)).toEqual(lists.map(() => null));
  expect(columnsOf([{ a: [1] }, { a: [{ b: 1 }, { c: 1 }] }])?.fields.a).toHaveLength(2);
});
