// Keeps the last bytes that a flow delivered, to compare segments with them that are sent again.

const FIRST_STORAGE = 64 * 1024;

/** Holds at least the last `capacity` bytes, and at most twice as many. */
export class DeliveredWindow {
  readonly #capacity: number;
  /** The stream offset of the first byte held. */
  #base: number;
  #length = 0;
  #storage = new Uint8Array(FIRST_STORAGE);

  constructor(capacity: number, offset: number) {
    this.#capacity = capacity;
    this.#base = offset;
  }

  restart(offset: number): void {
    this.#base = offset;
    this.#length = 0;
  }

  append(bytes: Uint8Array): void {
    if (this.#length > this.#capacity && this.#length + bytes.length > 2 * this.#capacity) {
      const passed = this.#length - this.#capacity;
      this.#storage.copyWithin(0, passed, this.#length);
      this.#base += passed;
      this.#length = this.#capacity;
    }
    const length = this.#length + bytes.length;
    if (length > this.#storage.length) {
      const storage = new Uint8Array(Math.max(2 * this.#storage.length, length));
      storage.set(this.#storage);
      this.#storage = storage;
    }
    this.#storage.set(bytes, this.#length);
    this.#length = length;
  }

  /** The stream offset of the first byte that differs from what was delivered there, or -1. */
  firstDifference(offset: number, bytes: Uint8Array): number {
    const end = Math.min(offset + bytes.length, this.#base + this.#length);
    for (let at = Math.max(offset, this.#base); at < end; at++) {
      if (this.#storage[at - this.#base] !== bytes[at - offset]) return at;
    }
    return -1;
  }
}
