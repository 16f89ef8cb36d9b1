// Decodes one LZ4 frame and checks all its checksums. The decoded bytes may not exceed a given size.
import { MAX_BODY_BYTES } from './constants.ts';
import { DecodeError } from './types.ts';
import { xxhash32 } from './xxhash32.ts';

const LZ4_FRAME_MAGIC = 0x184d2204;
const LZ4_SKIPPABLE_MIN = 0x184d2a50;
const LZ4_SKIPPABLE_MAX = 0x184d2a5f;
/** The top bit of a block's size, which is set when the block is not compressed. */
const UNCOMPRESSED_BIT = 0x80000000;
const MINMATCH = 4;
const LASTLITERALS = 5;

/**
 * With fewer bytes than this after a sequence's literals, the block must end there: an offset, a token and the last
 * literals would not fit.
 */
const END_MARGIN = 2 + 1 + LASTLITERALS;

function invalidFrame(): DecodeError {
  return new DecodeError('Oversized or invalid LZ4 frame');
}

/** The messages are those of the format's reference decoder. They are stored with matches that cannot be read. */
function lz4fError(failure: string): DecodeError {
  return new DecodeError(`LZ4F_decompress failed with code: ERROR_${failure}`);
}

/** Most packets grow to less than this many times their length. */
const USUAL_RATIO = 4;

/** A byte buffer that grows as it fills, up to a hard cap. */
class CappedOutput {
  bytes: Uint8Array;
  length = 0;
  readonly #cap: number;

  constructor(cap: number, room: number) {
    this.bytes = new Uint8Array(Math.min(cap, room));
    this.#cap = cap;
  }

  #reserve(count: number): void {
    const needed = this.length + count;
    if (needed > this.#cap) throw invalidFrame();
    if (needed <= this.bytes.length) return;
    const grown = new Uint8Array(Math.min(this.#cap, Math.max(needed, 2 * this.bytes.length)));
    grown.set(this.bytes.subarray(0, this.length));
    this.bytes = grown;
  }

  /** Copies byte by byte: nearly all pieces are a few bytes long, and a plain loop is as fast for them as a call. */
  append(source: Uint8Array, start: number, end: number): void {
    this.#reserve(end - start);
    const { bytes, length } = this;
    for (let at = start; at < end; at++) bytes[length + at - start] = source[at]!;
    this.length += end - start;
  }

  /**
   * Repeats `count` bytes, beginning `offset` bytes before the end. If `count` is larger than `offset`, bytes that were
   * just written are repeated too.
   */
  repeat(offset: number, count: number): void {
    this.#reserve(count);
    const { bytes, length } = this;
    for (let at = length; at < length + count; at++) bytes[at] = bytes[at - offset]!;
    this.length += count;
  }
}

/** The content of an LZ4 frame that fills `data` exactly. */
export function decompressLz4Frame(data: Uint8Array, maxOutput = MAX_BODY_BYTES): Uint8Array {
  if (data.length < 4) throw invalidFrame();
  const magic = u32(data, 0);
  // The format allows frames without content, which readers skip.
  if (magic >= LZ4_SKIPPABLE_MIN && magic <= LZ4_SKIPPABLE_MAX) {
    if (data.length < 8 || data.length !== 8 + u32(data, 4)) throw invalidFrame();
    return new Uint8Array(0);
  }
  if (magic !== LZ4_FRAME_MAGIC) throw lz4fError('frameType_unknown');
  const frame = readDescriptor(data);
  const { contentSize } = frame;
  const output = new CappedOutput(maxOutput, USUAL_RATIO * data.length);
  let position = frame.end;
  for (;;) {
    if (data.length - position < 4) throw invalidFrame();
    const field = u32(data, position);
    position += 4;
    if (field === 0) break;
    const end = position + (field & ~UNCOMPRESSED_BIT);
    if (end - position > frame.maxBlockSize) throw lz4fError('maxBlockSize_invalid');
    if (end > data.length) throw invalidFrame();
    if (frame.blockChecksums) {
      if (data.length - end < 4) throw invalidFrame();
      if (u32(data, end) !== xxhash32(data.subarray(position, end))) throw lz4fError('blockChecksum_invalid');
    }
    if (field >= UNCOMPRESSED_BIT) output.append(data, position, end);
    else decodeBlockInto(data, position, end, output, frame.independentBlocks ? output.length : 0);
    position = end + (frame.blockChecksums ? 4 : 0);
    if (contentSize !== null && output.length > contentSize) throw lz4fError('frameSize_wrong');
  }
  if (contentSize !== null && output.length !== contentSize) throw lz4fError('frameSize_wrong');
  const content = output.bytes.subarray(0, output.length);
  if (frame.contentChecksum) {
    if (data.length - position < 4) throw invalidFrame();
    if (u32(data, position) !== xxhash32(content)) throw lz4fError('contentChecksum_invalid');
    position += 4;
  }
  if (position !== data.length) throw invalidFrame();
  return content;
}

interface FrameDescriptor {
  independentBlocks: boolean;
  blockChecksums: boolean;
  contentChecksum: boolean;
  contentSize: number | null;
  maxBlockSize: number;
  /** Where the first block begins. */
  end: number;
}

function readDescriptor(data: Uint8Array): FrameDescriptor {
  if (data.length < 7) throw invalidFrame();
  const flags = data[4]!;
  const blockByte = data[5]!;
  if (flags >> 6 !== 1) throw lz4fError('headerVersion_wrong');
  if ((flags & 0x02) !== 0 || (blockByte & 0x8f) !== 0) throw lz4fError('reservedFlag_set');
  const sizeId = blockByte >> 4;
  if (sizeId < 4) throw lz4fError('maxBlockSize_invalid');
  const hasContentSize = (flags & 0x08) !== 0;
  const checksumAt = 6 + (hasContentSize ? 8 : 0) + ((flags & 0x01) !== 0 ? 4 : 0);
  if (data.length <= checksumAt) throw invalidFrame();
  if (data[checksumAt] !== ((xxhash32(data.subarray(4, checksumAt)) >>> 8) & 0xff))
    throw lz4fError('headerChecksum_invalid');
  return {
    independentBlocks: (flags & 0x20) !== 0,
    blockChecksums: (flags & 0x10) !== 0,
    contentChecksum: (flags & 0x04) !== 0,
    // Sizes beyond 2^53 lose digits here, but no output is that long.
    contentSize: hasContentSize ? u32(data, 6) + u32(data, 10) * 2 ** 32 : null,
    maxBlockSize: 2 ** (8 + 2 * sizeId),
    end: checksumAt + 1,
  };
}

/** Decodes the block from `position` to `end`; matches may reach back to `windowStart` in the output. */
function decodeBlockInto(
  data: Uint8Array,
  position: number,
  end: number,
  output: CappedOutput,
  windowStart: number,
): void {
  for (;;) {
    if (position >= end) throw lz4fError('decompressionFailed');
    const token = data[position++]!;
    let literals = token >> 4;
    if (literals === 15) {
      const [extra, past] = extension(data, position, end);
      literals += extra;
      position = past;
    }
    const match = position + literals;
    if (match > end) throw lz4fError('decompressionFailed');
    if (end - match < END_MARGIN) {
      if (match !== end) throw lz4fError('decompressionFailed');
      output.append(data, position, end);
      return;
    }
    output.append(data, position, match);
    const offset = data[match]! | (data[match + 1]! << 8);
    if (offset === 0 || offset > output.length - windowStart) throw lz4fError('decompressionFailed');
    position = match + 2;
    let length = token & 15;
    if (length === 15) {
      const [extra, past] = extension(data, position, end);
      length += extra;
      position = past;
    }
    output.repeat(offset, length + MINMATCH);
  }
}

/**
 * Reads the rest of a long length: adds up all bytes up to and including the first that is not 255. Gives the sum, and
 * the position after the last byte read.
 */
function extension(data: Uint8Array, position: number, end: number): [length: number, past: number] {
  let length = 0;
  for (let at = position; at < end; at++) {
    length += data[at]!;
    if (data[at] !== 255) return [length, at + 1];
  }
  throw lz4fError('decompressionFailed');
}

function u32(bytes: Uint8Array, at: number): number {
  return (bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24)) >>> 0;
}
