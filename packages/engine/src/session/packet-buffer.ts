// Keeps the latest packets of the game, so that a frame can find those that carried it.
import { type CapturedPacket, isGamePacket } from '@orvane/capture';

/**
 * Many times the length of the longest frame. Some captures join packets into very long ones, so a limit on their
 * number is not enough.
 */
const MAX_BYTES = 64 * 1024 * 1024;

/**
 * Has two halves. When the newer one is full, the older one is dropped whole: that is much faster than to drop one
 * packet after another.
 */
export class PacketBuffer {
  readonly #most: number;
  #newer = new Map<number, CapturedPacket>();
  #older = new Map<number, CapturedPacket>();
  #bytes = 0;

  constructor(most: number) {
    this.#most = most;
  }

  add(packet: CapturedPacket): void {
    if (!isGamePacket(packet)) return;
    if (this.#newer.size >= this.#most / 2 || this.#bytes > MAX_BYTES / 2) {
      this.#older = this.#newer;
      this.#newer = new Map();
      this.#bytes = 0;
    }
    this.#newer.set(packet.index, packet);
    this.#bytes += packet.bytes.length;
  }

  get(index: number): CapturedPacket | undefined {
    return this.#newer.get(index) ?? this.#older.get(index);
  }
}
