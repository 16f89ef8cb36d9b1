import { expect, test } from 'vitest';
import { indexOfBytes } from './byte-search.ts';
import { DecodeError } from './types.ts';
import { readVaruint, varintSigned, zigzag, zigzag32 } from './varint.ts';

test.each<[string, number, bigint]>([
  ['00', 32, 0n],
  ['ffffffff0f', 32, 2n ** 32n - 1n],
  ['80808080808001', 64, 2n ** 42n],
  ['8080808080808001', 64, 2n ** 49n],
  ['ffffffffffffffffff01', 64, 2n ** 64n - 1n],
])('%s is read whole', (hex, maxBits, value) => {
  const bytes = Uint8Array.fromHex(`ff${hex}ff`);
  expect(readVaruint(bytes, 1, maxBits)).toEqual([value, 1 + hex.length / 2]);
  expect(varintSigned(bytes, 1, 1 + hex.length / 2)).toBe(zigzag(value));
});

test.each([
  ['', 32, 'Truncated varint'],
  ['8080', 32, 'Truncated varint'],
  ['8080808010', 32, 'Overflowing varint'],
  ['8080808080', 32, 'Malformed varint'],
  ['80808080808080808002', 64, 'Overflowing varint'],
  ['ffffffffffffffffffff', 64, 'Malformed varint'],
])('"%s" is refused at %i bits: %s', (hex, maxBits, message) => {
  expect(() => readVaruint(Uint8Array.fromHex(hex), 0, maxBits)).toThrow(new DecodeError(message));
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

test('a pattern is found only where it stands whole', () => {
  const bytes = Uint8Array.of(1, 1, 2, 1, 2, 3, 1, 2);
  const pattern = Uint8Array.of(1, 2, 3);
  expect([0, 3, 4].map((from) => indexOfBytes(bytes, pattern, from))).toEqual([3, 3, -1]);
  expect([0, 8, 9].map((from) => indexOfBytes(bytes, new Uint8Array(0), from))).toEqual([0, 8, -1]);
});
