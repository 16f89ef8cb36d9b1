// Small byte arrays cut from shared storage: storage of their own would cost more than most packets' decoding.

const POOL = 65_536;
/** Longer arrays get their own storage, so that a kept one never holds much more than itself. */
const SMALL = 8192;

let pool = new Uint8Array(POOL);
let used = 0;

/** A new array of zeros, which begins at a multiple of eight bytes in its storage. */
export function newBytes(length: number): Uint8Array {
  if (length > SMALL) return new Uint8Array(length);
  if (used + length > POOL) {
    pool = new Uint8Array(POOL);
    used = 0;
  }
  const start = used;
  used = (start + length + 7) & ~7;
  return new Uint8Array(pool.buffer, start, length);
}

export function copyOf(bytes: Uint8Array): Uint8Array {
  const copy = newBytes(bytes.length);
  copy.set(bytes);
  return copy;
}
