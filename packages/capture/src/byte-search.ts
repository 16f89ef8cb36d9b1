// Finds a pattern in a byte array. The pattern mostly stands right where the search begins, and a plain loop finds it
// there faster than Buffer's `indexOf`.

/** The first position, at `from` or later, where the whole pattern stands, or -1. */
export function indexOfBytes(haystack: Uint8Array, needle: Uint8Array, from = 0): number {
  const last = haystack.length - needle.length;
  for (let at = from; at <= last; at++) if (matchesAt(haystack, needle, at, needle.length)) return at;
  return -1;
}

/** Whether the first `length` bytes of the pattern stand at `at`. */
export function matchesAt(bytes: Uint8Array, pattern: Uint8Array, at: number, length: number): boolean {
  for (let index = 0; index < length; index++) if (bytes[at + index] !== pattern[index]) return false;
  return true;
}
