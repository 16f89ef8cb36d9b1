// The captured packets of late, from which a frame takes those that carried it.
import type { CapturedPacket } from '@orvane/capture';

/** Keeps the last packets of a capture. Their indexes run on without holes, so an index names its place. */
export class PacketBuffer {
  readonly #slots: (CapturedPacket | undefined)[];

  constructor(capacity: number) {
    this.#slots = new Array(capacity);
  }

  add(packet: CapturedPacket): void {
    if (this.#slots.length > 0) this.#slots[packet.index % this.#slots.length] = packet;
  }

  get(index: number): CapturedPacket | null {
    const packet = this.#slots[index % this.#slots.length];
    return packet?.index === index ? packet : null;
  }

  clear(): void {
    this.#slots.fill(undefined);
  }
}
