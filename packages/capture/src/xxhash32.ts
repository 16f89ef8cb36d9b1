// The 32-bit xxHash, which LZ4 frames carry as their checksums.

const PRIME32_1 = 0x9e3779b1;
const PRIME32_2 = 0x85ebca77;
const PRIME32_3 = 0xc2b2ae3d;
const PRIME32_4 = 0x27d4eb2f;
const PRIME32_5 = 0x165667b1;

export function xxhash32(bytes: Uint8Array, seed = 0): number {
  const { length } = bytes;
  let at = 0;
  let hash = seed + PRIME32_5;
  if (length >= 16) {
    let lane1 = (seed + PRIME32_1 + PRIME32_2) | 0;
    let lane2 = (seed + PRIME32_2) | 0;
    let lane3 = seed | 0;
    let lane4 = (seed - PRIME32_1) | 0;
    for (const stripes = length - 16; at <= stripes; at += 16) {
      lane1 = round32(lane1, word(bytes, at));
      lane2 = round32(lane2, word(bytes, at + 4));
      lane3 = round32(lane3, word(bytes, at + 8));
      lane4 = round32(lane4, word(bytes, at + 12));
    }
    hash = rotl32(lane1, 1) + rotl32(lane2, 7) + rotl32(lane3, 12) + rotl32(lane4, 18);
  }
  hash = (hash + length) | 0;
  for (; at + 4 <= length; at += 4)
    hash = Math.imul(rotl32((hash + Math.imul(word(bytes, at), PRIME32_3)) | 0, 17), PRIME32_4);
  for (; at < length; at++)
    hash = Math.imul(rotl32((hash + Math.imul(bytes[at]!, PRIME32_5)) | 0, 11), PRIME32_1);
  hash = Math.imul(hash ^ (hash >>> 15), PRIME32_2);
  hash = Math.imul(hash ^ (hash >>> 13), PRIME32_3);
  return (hash ^ (hash >>> 16)) >>> 0;
}

function round32(lane: number, input: number): number {
  return Math.imul(rotl32((lane + Math.imul(input, PRIME32_2)) | 0, 13), PRIME32_1);
}

function rotl32(value: number, bits: number): number {
  return (value << bits) | (value >>> (32 - bits));
}

function word(bytes: Uint8Array, at: number): number {
  return bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24);
}
