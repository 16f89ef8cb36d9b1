// The game's packets of late, from which a frame takes those that carried it.
import { type CapturedPacket, isGamePacket } from '@orvane/capture';

/** Many times what the longest frame takes. Where a capture joins packets up, few of them can fill the memory. */
const MAX_BYTES = 64 * 1024 * 1024;

/** Two halves: to drop the older one whole, when the newer is full, costs far less than to drop packet after packet. */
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
