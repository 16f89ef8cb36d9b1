import { sha256Hex } from '@orvane/base';
import { expect, test } from 'vitest';
import { canonicalBytes, canonicalJson } from './canonical-json.ts';
import { ShareError } from './share-error.ts';

test('a record has one text, whatever the order of its members', () => {
  const text = '{"a":[true,null,"x"],"b":2,"c":0}';
  expect(canonicalJson({ b: 2, a: [true, null, 'x'], c: -0, d: undefined })).toBe(text);
  expect(sha256Hex(canonicalBytes(JSON.parse(text)))).toBe(
    '67b6ba04c2c94f41460c7a6ae5c92c8d43701b4e7377d8b48577ccd2f60dcc01',
  );
});

test.each<[unknown, string]>([
  [{ a: [1, 2, Number.NaN] }, '$.a[2]: non-finite numbers cannot be canonicalised'],
  [{ id: 7n }, '$.id: bigint values cannot be canonicalised; ids travel as decimal strings'],
  [[new Date(0)], '$[0]: only plain objects can be canonicalised'],
  [{ run: () => 0 }, '$.run: function values cannot be canonicalised'],
])('what has no text is refused by its place', (value, message) => {
  expect(() => canonicalJson(value)).toThrow(new ShareError(message));
});

test('an error tells the first five details and how many there are more', () => {
  const details = Array.from({ length: 1239 }, (_, index) => `d${index}`);
  const message = (count: number) => new ShareError('No', details.slice(0, count)).message;
  expect(message(0)).toBe('No');
  expect(message(5)).toBe('No: d0; d1; d2; d3; d4');
  expect(message(1239)).toBe('No: d0; d1; d2; d3; d4 (+1,234 more)');
});
