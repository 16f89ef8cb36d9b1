// The last bytes that a flow delivered, against which repeated segments are compared.

const FIRST_STORAGE = 64 * 1024;

/** Storage of closed windows: a busy capture opens a flow for every match, and fresh memory costs more than the bytes. */
const spare: Uint8Array<ArrayBuffer>[] = [];
const MAX_SPARE = 8;
const MAX_SPARE_BYTES = 2 * 1024 * 1024;
const NOTHING = new Uint8Array(0);

/** Holds at least the last `capacity` bytes, and at most twice as many, in a ring addressed by stream offset. */
export class DeliveredWindow {
  readonly #capacity: number;
  #base: number;
  #end: number;
  /** Always a power of two long, so that the low bits of a stream offset are its place. */
  #ring = NOTHING;

  constructor(capacity: number, offset: number) {
    this.#capacity = capacity;
    this.#base = offset;
    this.#end = offset;
  }

  restart(offset: number): void {
    this.#base = offset;
    this.#end = offset;
  }

  /** Gives the storage back; the window is not used again. */
  close(): void {
    const size = this.#ring.length;
    if (size > 0 && size <= MAX_SPARE_BYTES && spare.length < MAX_SPARE) spare.push(this.#ring);
    this.#ring = NOTHING;
    this.#base = this.#end;
  }

  append(bytes: Uint8Array): void {
    const length = this.#end - this.#base;
    if (length > this.#capacity && length + bytes.length > this.#capacity * 2) {
      this.#base = this.#end - this.#capacity;
    }
    const needed = this.#end - this.#base + bytes.length;
    if (needed > this.#ring.length) this.#grow(needed);
    put(this.#ring, this.#end, bytes);
    this.#end += bytes.length;
  }

  /** The stream offset of the first byte that the window holds otherwise, or -1. */
  firstDifference(offset: number, bytes: Uint8Array): number {
    const mask = this.#ring.length - 1;
    const end = Math.min(offset + bytes.length, this.#end);
    for (let at = Math.max(offset, this.#base); at < end; at++) {
      if (this.#ring[at & mask] !== bytes[at - offset]) return at;
    }
    return -1;
  }

  #grow(needed: number): void {
    const old = this.#ring;
    const used = spare.at(-1);
    if (used !== undefined && used.length >= needed) {
      this.#ring = used;
      spare.pop();
    } else {
      let size = Math.max(FIRST_STORAGE, old.length);
      while (size < needed) size *= 2;
      this.#ring = new Uint8Array(size);
    }
    if (this.#end === this.#base) return;
    const from = this.#base & (old.length - 1);
    const first = old.subarray(from, from + this.#end - this.#base);
    put(this.#ring, this.#base, first);
    put(this.#ring, this.#base + first.length, old.subarray(0, this.#end - this.#base - first.length));
  }
}

function put(ring: Uint8Array, offset: number, bytes: Uint8Array): void {
  const at = offset & (ring.length - 1);
  const room = ring.length - at;
  if (bytes.length <= room) {
    ring.set(bytes, at);
  } else {
    ring.set(bytes.subarray(0, room), at);
    ring.set(bytes.subarray(room), 0);
  }
}
