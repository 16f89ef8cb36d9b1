// Reads numbers out of byte arrays, and joins several arrays into one.

/** A view of exactly these bytes, also when they are part of a larger buffer. */
export function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** One plain array, as packets and frames have. `Buffer.concat` would make a `Buffer`, whose `slice` does not copy. */
export function concatBytes(list: readonly Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(list.reduce((length, bytes) => length + bytes.length, 0));
  let at = 0;
  for (const bytes of list) {
    joined.set(bytes, at);
    at += bytes.length;
  }
  return joined;
}
