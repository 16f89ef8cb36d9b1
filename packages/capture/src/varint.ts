// Reads varints: numbers in groups of seven bits, the lowest group first. Frame headers and packet bodies consist of
// them.
import { DecodeError } from './types.ts';

/**
 * The faults that `varintEnd` gives in place of a position. It throws nothing, because damaged bytes are common where
 * it is used.
 */
const FAULTS = { [-1]: 'Truncated', [-2]: 'Malformed', [-3]: 'Overflowing' } as const;

/** Seven groups fill 49 bits, which a plain number holds exactly. */
const EXACT_GROUPS = 7;

/**
 * The position after the varint that begins at `position` and has at most `maxBits` bits, or a negative number from
 * `FAULTS`.
 */
export function varintEnd(
  bytes: Uint8Array,
  position: number,
  maxBits: number,
  limit = bytes.length,
): number {
  const last = position + Math.ceil(maxBits / 7) - 1;
  for (let at = position; at < limit; at++) {
    const group = bytes[at]!;
    if (at === last && group >= 0x80) return -2;
    if (at === last && group >> (maxBits % 7) > 0) return -3;
    if (group < 0x80) return at + 1;
  }
  return -1;
}

/** The word for a fault of `varintEnd`. */
export function varintFault(end: number): (typeof FAULTS)[keyof typeof FAULTS] {
  return FAULTS[end as keyof typeof FAULTS];
}

/** The value of the varint from `start` to `end`; exact up to 49 bits. */
export function varintNumber(bytes: Uint8Array, start: number, end: number): number {
  let value = 0;
  for (let at = end - 1; at >= start; at--) value = value * 128 + (bytes[at]! & 0x7f);
  return value;
}

/** The value of the varint from `start` to `end`, whatever its length. */
export function varintBigInt(bytes: Uint8Array, start: number, end: number): bigint {
  const split = Math.min(start + EXACT_GROUPS, end);
  const low = BigInt(varintNumber(bytes, start, split));
  return split === end ? low : low | (BigInt(varintNumber(bytes, split, end)) << 49n);
}

/** The signed value that the zigzag varint from `start` to `end` stands for. */
export function varintSigned(bytes: Uint8Array, start: number, end: number): bigint {
  if (end - start > EXACT_GROUPS) return zigzag(varintBigInt(bytes, start, end));
  const value = varintNumber(bytes, start, end);
  // Most values are short, and a 32-bit number becomes a bigint faster.
  if (value < 2 ** 32) return BigInt(zigzag32(value));
  return BigInt(value % 2 === 0 ? value / 2 : -(value + 1) / 2);
}

/**
 * The value of the varint at `position`, and the position after it, for whoever reads a few. The decoders here read
 * millions and use the functions above, which are faster.
 */
export function readVaruint(bytes: Uint8Array, position: number, maxBits: number): [bigint, number] {
  const end = varintEnd(bytes, position, maxBits);
  if (end < 0) throw new DecodeError(`${varintFault(end)} varint`);
  return [varintBigInt(bytes, position, end), end];
}

/** Turns an unsigned 64-bit value into the signed one that it stands for: 0, 1, 2, 3 are 0, -1, 1, -2. */
export function zigzag(value: bigint): bigint {
  return (value >> 1n) ^ -(value & 1n);
}

/** Does the same as `zigzag` with 32 bits. */
export function zigzag32(value: number): number {
  return (value >>> 1) ^ -(value & 1);
}
