// Turns the body of a frame as it was sent, masked or compressed, back into the packet's bytes.
import { decompressLz4Frame } from './lz4.ts';
import { MASKS } from './masks.ts';
import type { EncodedPacket } from './types.ts';

/** The bytes of the four masks one after another, each with its least significant byte first. */
const MASK_BYTES = new Uint8Array(32);
MASKS.forEach((mask, index) => {
  new DataView(MASK_BYTES.buffer).setBigUint64(8 * index, mask, true);
});

export function decodeTransportBody({
  compressed,
  body,
}: Pick<EncodedPacket, 'compressed' | 'body'>): Uint8Array {
  return compressed ? decompressLz4Frame(body) : xorTransform(body);
}

/** Lays the masks over a copy of the bytes, or takes them off: the transform is its own inverse. */
export function xorTransform(data: Uint8Array): Uint8Array {
  const whole = data.length & ~7;
  const result = new Uint8Array(data.length);
  for (let at = 0; at < whole; at++) result[at] = data[at]! ^ MASK_BYTES[at & 31]!;
  // The last bytes, fewer than eight, all have the same mask byte.
  const last = MASK_BYTES[whole & 31]!;
  for (let at = whole; at < data.length; at++) result[at] = data[at]! ^ last;
  return result;
}
