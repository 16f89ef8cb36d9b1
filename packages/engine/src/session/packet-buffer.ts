// The captured packets of late, from which a frame takes those that carried it.
import { type CapturedPacket, isGamePacket } from '@orvane/capture';

/** Keeps the game's own among the last packets of a capture. Indexes run on without holes, so each names its place. */
export class PacketBuffer {
  readonly #slots: (CapturedPacket | undefined)[];

  constructor(capacity: number) {
    this.#slots = new Array(capacity);
  }

  add(packet: CapturedPacket): void {
    if (this.#slots.length === 0) return;
    // Anything else that went over the network would only stay in memory: no frame comes from it.
    this.#slots[packet.index % this.#slots.length] = isGamePacket(packet) ? packet : undefined;
  }

  get(index: number): CapturedPacket | null {
    const packet = this.#slots[index % this.#slots.length];
    return packet?.index === index ? packet : null;
  }

  clear(): void {
    this.#slots.fill(undefined);
  }
}
