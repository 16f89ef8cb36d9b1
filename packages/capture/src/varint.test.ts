import { expect, test } from 'vitest';
import { indexOfBytes } from './byte-search.ts';
import { varintEnd, varintFault, varintSigned, zigzag32 } from './varint.ts';

test.each<[string, number, bigint]>([
  ['00', 32, 0n],
  ['01', 32, -1n],
  ['02', 32, 1n],
  ['ffffffff0f', 32, -(2n ** 31n)],
  ['80808080808001', 64, 2n ** 41n],
  ['8080808080808001', 64, 2n ** 48n],
  ['ffffffffffffffffff01', 64, -(2n ** 63n)],
])('%s is read whole, and the last bit is its sign', (hex, maxBits, value) => {
  const bytes = Uint8Array.fromHex(`ff${hex}ff`);
  const end = varintEnd(bytes, 1, maxBits);
  expect(end).toBe(1 + hex.length / 2);
  expect(varintSigned(bytes, 1, end)).toBe(value);
});

test.each([
  ['', 32, 'Truncated'],
  ['8080', 32, 'Truncated'],
  ['8080808010', 32, 'Overflowing'],
  ['8080808080', 32, 'Malformed'],
  ['80808080808080808002', 64, 'Overflowing'],
  ['ffffffffffffffffffff', 64, 'Malformed'],
])('"%s" is refused at %i bits: %s', (hex, maxBits, fault) => {
  expect(varintFault(varintEnd(Uint8Array.fromHex(hex), 0, maxBits))).toBe(fault);
});

test('32 bits alternate between the signs too', () => {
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
