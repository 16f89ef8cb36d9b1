// Reads a packet body value by value: numbers, texts and the game's other basic types.
import { viewOf } from './bytes.ts';
import { DecodeError } from './types.ts';
import { varintBigInt, varintEnd, varintFault, varintNumber, varintSigned, zigzag32 } from './varint.ts';

/** Replaces invalid bytes by the character U+FFFD, and keeps a byte-order mark at the start of a text. */
const UTF_8 = new TextDecoder('utf-8', { ignoreBOM: true });

export class Reader {
  readonly bytes: Uint8Array;
  position = 0;
  readonly #view: DataView;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
    this.#view = viewOf(bytes);
  }

  need(count: number): void {
    if (count < 0 || count > this.bytes.length - this.position)
      throw new DecodeError(`Need ${count} bytes at ${this.position}/${this.bytes.length}`);
  }

  /** Moves past the next bytes and answers where they begin. */
  skip(count: number): number {
    this.need(count);
    const start = this.position;
    this.position += count;
    return start;
  }

  byte(): number {
    return this.bytes[this.skip(1)]!;
  }

  boolean(): boolean {
    return this.byte() !== 0;
  }

  /** An unsigned number of at most `maxBits` bits. No packet known so far holds one of more than 32 bits. */
  varuint(maxBits = 64): bigint {
    const start = this.position;
    return varintBigInt(this.bytes, start, this.#passVarint(maxBits));
  }

  varuint32(): number {
    const first = this.bytes[this.position]!;
    // Past the end, `first` is undefined and this comparison is false.
    if (first < 0x80) {
      this.position++;
      return first;
    }
    return this.#longVaruint32();
  }

  /**
   * Reads a number of up to four bytes in one pass, which saves an eighth of the time to decode a match. Longer numbers
   * are rare.
   */
  #longVaruint32(): number {
    const { bytes } = this;
    const start = this.position;
    let value = 0;
    for (let at = start, shift = 0; shift < 28 && at < bytes.length; shift += 7) {
      const group = bytes[at++]!;
      value |= (group & 0x7f) << shift;
      if (group < 0x80) {
        this.position = at;
        return value;
      }
    }
    return varintNumber(bytes, start, this.#passVarint(32));
  }

  /**
   * Moves past a varint. The texts of the errors are stored with matches that cannot be read, so they must not change.
   */
  #passVarint(maxBits: number): number {
    const end = varintEnd(this.bytes, this.position, maxBits);
    const fault = end < 0 ? varintFault(end) : null;
    // `need` throws the same error as every other read past the end.
    if (fault === 'Truncated') {
      this.position = this.bytes.length;
      this.need(1);
    }
    if (fault !== null) throw new DecodeError(`${fault} PacketReader varint`);
    this.position = end;
    return end;
  }

  int32(): number {
    return zigzag32(this.varuint32());
  }

  int64(): bigint {
    const start = this.position;
    return varintSigned(this.bytes, start, this.#passVarint(64));
  }

  /**
   * How many list elements to make room for. Each element takes at least one byte, so a `count` above the number of
   * remaining bytes is false.
   */
  room(count: number): number {
    return Math.min(count, this.bytes.length - this.position);
  }

  ushort(): number {
    return this.varuint32() & 0xffff;
  }

  short(): number {
    return (this.int32() << 16) >> 16;
  }

  string(): string | null {
    const length = this.short();
    if (length === -1) return null;
    if (length < 0) throw new DecodeError(`Invalid string length ${length}`);
    const start = this.skip(length);
    return length === 0 ? '' : UTF_8.decode(this.bytes.subarray(start, start + length));
  }

  rawLong(): bigint {
    return this.#view.getBigInt64(this.skip(8), true);
  }

  float32(): number {
    return this.#view.getFloat32(this.skip(4), true);
  }

  float64(): number {
    return this.#view.getFloat64(this.skip(8), true);
  }
}
