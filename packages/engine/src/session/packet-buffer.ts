// The captured packets of late, from which a frame takes those that carried it.
import { type CapturedPacket, isGamePacket } from '@orvane/capture';

/** Many times what the longest frame takes. A capture that joins packets up could fill the memory with as few as are kept. */
const MAX_BYTES = 64 * 1024 * 1024;

/** Keeps the game's own among the last packets of a capture. Indexes run on without holes, so each names its place. */
export class PacketBuffer {
  readonly #slots: (CapturedPacket | undefined)[];
  #bytes = 0;
  /** No packet before this index is kept. */
  #first = 0;

  constructor(capacity: number) {
    this.#slots = new Array(capacity);
  }

  add(packet: CapturedPacket): void {
    const { index, bytes } = packet;
    if (this.#slots.length === 0) return;
    this.#forgetBefore(index - this.#slots.length + 1);
    // Anything else that went over the network would only stay in memory: no frame comes from it.
    if (!isGamePacket(packet)) return;
    this.#slots[index % this.#slots.length] = packet;
    this.#bytes += bytes.length;
    while (this.#bytes > MAX_BYTES && this.#first < index) this.#forgetBefore(this.#first + 1);
  }

  #forgetBefore(index: number): void {
    // The first packet of all can have any index.
    for (let at = Math.max(this.#first, index - this.#slots.length); at < index; at++) {
      const slot = at % this.#slots.length;
      this.#bytes -= this.#slots[slot]?.bytes.length ?? 0;
      this.#slots[slot] = undefined;
    }
    this.#first = Math.max(this.#first, index);
  }

  get(index: number): CapturedPacket | null {
    const packet = this.#slots[index % this.#slots.length];
    return packet?.index === index ? packet : null;
  }

  clear(): void {
    this.#slots.fill(undefined);
    this.#bytes = 0;
  }
}
