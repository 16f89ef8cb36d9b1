import { expect, test } from 'vitest';
import { MASKS } from './masks.ts';
import { decodeTransportBody, xorTransform } from './transport.ts';

/** The mask byte at each place, worked out from the masks as numbers. */
function maskAt(at: number, length: number): number {
  const block = Math.floor(at / 8);
  const isWhole = 8 * block + 8 <= length;
  const mask = MASKS[(block % 4) as 0 | 1 | 2 | 3];
  return Number((mask >> BigInt(isWhole ? 8 * (at % 8) : 0)) & 0xffn);
}

test('every length is masked block by block, and unmasked by the same', () => {
  for (let length = 0; length < 300; length++) {
    const body = Uint8Array.from({ length }, (_, index) => index * 37);
    const masked = xorTransform(body);
    expect(masked).toEqual(body.map((byte, at) => byte ^ maskAt(at, length)));
    expect(xorTransform(masked)).toEqual(body);
  }
});

test('a body that shares storage with others is left as it is', () => {
  const body = Buffer.from('0102030405060708090a', 'hex');
  const masked = decodeTransportBody({ compressed: false, body });
  expect(body.toString('hex')).toBe('0102030405060708090a');
  expect(masked).not.toEqual(new Uint8Array(body));
});

test('a compressed body is unpacked', () => {
  const body = Uint8Array.fromHex('04224d1860408201000080410000' + '0000');
  expect(decodeTransportBody({ compressed: true, body })).toEqual(Uint8Array.of(0x41));
});
