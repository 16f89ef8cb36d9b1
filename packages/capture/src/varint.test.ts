import { expect, test } from 'vitest';
import { DecodeError } from './types.ts';
import {
  readVaruint,
  varintBigInt,
  varintEnd,
  varintFault,
  varintSigned,
  zigzag,
  zigzag32,
} from './varint.ts';

test.each<[string, number, bigint]>([
  ['00', 32, 0n],
  ['ffffffff0f', 32, 2n ** 32n - 1n],
  ['80808080808001', 64, 2n ** 42n],
  ['8080808080808001', 64, 2n ** 49n],
  ['ffffffffffffffffff01', 64, 2n ** 64n - 1n],
])('%s is read whole', (hex, maxBits, value) => {
  const bytes = Uint8Array.fromHex(`ff${hex}ff`);
  const end = 1 + hex.length / 2;
  expect(varintEnd(bytes, 1, maxBits)).toBe(end);
  expect(varintBigInt(bytes, 1, end)).toBe(value);
  expect(varintSigned(bytes, 1, end)).toBe(zigzag(value));
  expect(readVaruint(bytes, 1, maxBits)).toEqual([value, end]);
});

test.each([
  ['', 32, 'Truncated'],
  ['8080', 32, 'Truncated'],
  ['8080808010', 32, 'Overflowing'],
  ['8080808080', 32, 'Malformed'],
  ['80808080808080808002', 64, 'Overflowing'],
  ['ffffffffffffffffffff', 64, 'Malformed'],
])('"%s" is refused at %i bits: %s', (hex, maxBits, fault) => {
  const bytes = Uint8Array.fromHex(hex);
  expect(varintFault(varintEnd(bytes, 0, maxBits))).toBe(fault);
  expect(() => readVaruint(bytes, 0, maxBits)).toThrow(new DecodeError(`${fault} varint`));
});

test('zigzag values alternate between the signs', () => {
  expect([0n, 1n, 2n, 3n, 4n, 2n ** 64n - 1n].map(zigzag)).toEqual([0n, -1n, 1n, -2n, 2n, -(2n ** 63n)]);
  expect([0, 1, 2, 3, 2 ** 32 - 2, 2 ** 32 - 1].map(zigzag32)).toEqual([
    0,
    -1,
    1,
    -2,
    2 ** 31 - 1,
    -(2 ** 31),
  ]);
});
