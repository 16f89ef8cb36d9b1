// Writes LZ4 frames, which Node cannot: the published frame and block formats, with xxHash32 for their checksums. It
// truly compresses, so that tests and benchmarks have as much to unpack as with the game's own frames.
import { xxhash32 } from '../../packages/capture/src/xxhash32.ts';
import { Output } from './encode.ts';

const FRAME_MAGIC = 0x184d2204;
const MIN_MATCH = 4;
/** The format ends every block with at least five literals and begins no match in its last twelve bytes. */
const LAST_LITERALS = 5;
const MATCH_LIMIT = 12;
/** Two bytes reach back to any place in a block of this size. */
const BLOCK_SIZE = 65_536;
const HASH_BITS = 12;
/** Where in the block each hash was last met, or -1. */
const table = new Int32Array(1 << HASH_BITS);
/** Every call uses these two again: to make them anew takes longer than to compress a packet. */
const out = new Output();
const packed = new Output();

/** One frame that holds `data`; `checksum` adds a checksum to each block and one of the content. */
export function lz4Frame(data: Uint8Array, { checksum = false } = {}): Uint8Array {
  out.length = 0;
  out.uint32(FRAME_MAGIC);
  const descriptorStart = out.length;
  // Version 01, independent blocks, a content size; blocks of at most 64 KiB.
  out.byte(checksum ? 0x7c : 0x68);
  out.byte(0x40);
  out.rawLong(BigInt(data.length));
  out.byte((xxhash32(out.bytes.subarray(descriptorStart, out.length)) >>> 8) & 0xff);
  for (let start = 0; start < data.length; start += BLOCK_SIZE) {
    const block = data.subarray(start, start + BLOCK_SIZE);
    const compressed = compressBlock(block);
    const isSmaller = compressed.length < block.length;
    const content = isSmaller ? compressed : block;
    // The highest bit says that the block is not compressed.
    out.uint32(isSmaller ? content.length : content.length | 0x80000000);
    out.append(content);
    if (checksum) out.uint32(xxhash32(content));
  }
  out.uint32(0);
  if (checksum) out.uint32(xxhash32(data));
  return out.bytes.slice(0, out.length);
}

/** Compresses one block. The next call writes over the answer. */
function compressBlock(block: Uint8Array): Uint8Array {
  packed.length = 0;
  const matchEnd = block.length - LAST_LITERALS;
  table.fill(-1);
  let anchor = 0;
  let at = 0;
  while (at < block.length - MATCH_LIMIT) {
    const word = read32(block, at);
    const hash = Math.imul(word, 2654435761) >>> (32 - HASH_BITS);
    const candidate = table[hash]!;
    table[hash] = at;
    if (candidate < 0 || read32(block, candidate) !== word) {
      // The longer no repetition is found, the larger the steps.
      at += 1 + ((at - anchor) >> 6);
      continue;
    }
    let length = MIN_MATCH;
    while (at + length < matchEnd && block[at + length] === block[candidate + length]) length += 1;
    sequence(block.subarray(anchor, at), length - MIN_MATCH);
    packed.byte((at - candidate) & 0xff);
    packed.byte((at - candidate) >> 8);
    if (length - MIN_MATCH >= 15) extendLength(length - MIN_MATCH - 15);
    at += length;
    anchor = at;
  }
  sequence(block.subarray(anchor), 0);
  return packed.bytes.subarray(0, packed.length);
}

/** Writes the token of a sequence, the rest of a long literal length, and the literals. */
function sequence(literals: Uint8Array, matchLength: number): void {
  packed.byte((Math.min(literals.length, 15) << 4) | Math.min(matchLength, 15));
  if (literals.length >= 15) extendLength(literals.length - 15);
  packed.append(literals);
}

function extendLength(rest: number): void {
  for (; rest >= 255; rest -= 255) packed.byte(255);
  packed.byte(rest);
}

function read32(bytes: Uint8Array, at: number): number {
  return bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24);
}
