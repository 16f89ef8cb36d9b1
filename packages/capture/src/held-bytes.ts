// Holds the beginning of a frame or of a captured packet until the rest arrives.

/**
 * Up to this length, a buffer for the whole frame or packet is made at once. A longer one grows as bytes arrive,
 * because the announced length may be false.
 */
const TRUSTED_LENGTH = 65_536;

export class HeldBytes {
  /** Frames and packets keep views of the storage, so no byte of it is written twice. */
  #storage: Uint8Array = new Uint8Array(0);
  #start = 0;
  #end = 0;

  get length(): number {
    return this.#end - this.#start;
  }

  get bytes(): Uint8Array {
    return this.#storage.subarray(this.#start, this.#end);
  }

  /** Adds bytes. `awaited` is how many will be held in the end. */
  append(bytes: Uint8Array, awaited: number): void {
    const { length } = this;
    const wanted = Math.max(length + bytes.length, Math.min(awaited, TRUSTED_LENGTH));
    if (this.#start + wanted > this.#storage.length) {
      const storage = new Uint8Array(Math.max(wanted, 2 * length));
      storage.set(this.bytes);
      this.#storage = storage;
      this.#start = 0;
      this.#end = length;
    }
    this.#storage.set(bytes, this.#end);
    this.#end += bytes.length;
  }

  /** Removes the first bytes. */
  drop(count: number): void {
    this.#start += count;
  }
}
