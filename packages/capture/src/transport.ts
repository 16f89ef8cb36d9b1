// Turns the body of a frame as it was sent, masked or compressed, back into the packet's bytes.
import { newBytes } from './byte-pool.ts';
import { MAX_BODY_BYTES } from './constants.ts';
import { decompressLz4Frame } from './lz4.ts';
import { MASKS } from './masks.ts';
import { DecodeError, type EncodedPacket } from './types.ts';

/** The bytes of the four masks one after another, each with its least significant byte first. */
const MASK_BYTES = new Uint8Array(32);
MASKS.forEach((mask, index) => {
  new DataView(MASK_BYTES.buffer).setBigUint64(8 * index, mask, true);
});

/** The same bytes as words of this machine, to be laid over the words of a body. */
const MASK_WORDS = new Uint32Array(MASK_BYTES.buffer);

/** From this length on a view of the words costs less than it saves. */
const WORDWISE = 128;

export function decodeTransportBody(
  { compressed, body }: Pick<EncodedPacket, 'compressed' | 'body'>,
  longest = MAX_BODY_BYTES,
): Uint8Array {
  if (compressed) return decompressLz4Frame(body, longest);
  if (body.length > longest) throw new DecodeError(`The packet is longer than ${longest} bytes`);
  return xorTransform(body);
}

/** Lays the masks over a copy of the bytes, or takes them off: the transform is its own inverse. */
export function xorTransform(data: Uint8Array): Uint8Array {
  const result = newBytes(data.length);
  result.set(data);
  const whole = data.length & ~7;
  let at = 0;
  if (whole >= WORDWISE) {
    const words = new Uint32Array(result.buffer, result.byteOffset, whole / 4);
    for (let word = 0; word < words.length; word++) words[word]! ^= MASK_WORDS[word & 7]!;
    at = whole;
  }
  for (; at < whole; at++) result[at]! ^= MASK_BYTES[at & 31]!;
  // The rest of a block has the same mask byte all through.
  const last = MASK_BYTES[whole & 31]!;
  for (; at < data.length; at++) result[at]! ^= last;
  return result;
}
