// The bytes of a flow that wait for the rest of their frame, and the packets that carried them.
import { newBytes } from './byte-pool.ts';

/** A frame of more than this grows its storage as it arrives: its length alone proves nothing. */
const TRUSTED_LENGTH = 65_536;

const NOTHING = new Uint8Array(0);

export class HeldRun {
  /** Frames keep views of the storage, so no byte of it is written twice. */
  #storage: Uint8Array = NOTHING;
  #start = 0;
  #end = 0;
  /** The packets in the order of their bytes, and where those of each end, counted from the first byte ever held. */
  #packets: (number | null)[] = [];
  #packetEnds: number[] = [];
  #firstPacket = 0;
  /** How many bytes were held before those held now. */
  #gone = 0;

  get length(): number {
    return this.#end - this.#start;
  }

  get bytes(): Uint8Array {
    return this.#storage.subarray(this.#start, this.#end);
  }

  /** Holds more bytes; `awaited` is how many there are to be at last. */
  append(bytes: Uint8Array, awaited: number, packetIndex: number | null): void {
    const { length } = this;
    const wanted = Math.max(length + bytes.length, Math.min(awaited, TRUSTED_LENGTH));
    if (this.#start + wanted > this.#storage.length) {
      const storage = newBytes(Math.max(wanted, 2 * length));
      storage.set(this.bytes);
      this.#storage = storage;
      this.#start = 0;
      this.#end = length;
    }
    this.#storage.set(bytes, this.#end);
    this.#end += bytes.length;
    if (this.#packets.at(-1) !== packetIndex) {
      this.#packets.push(packetIndex);
      this.#packetEnds.push(0);
    }
    this.#packetEnds[this.#packetEnds.length - 1] = this.#gone + this.length;
  }

  /** Lets the first bytes go. */
  drop(count: number): void {
    this.#start += count;
    this.#gone += count;
    if (this.length === 0) {
      this.#packets = [];
      this.#packetEnds = [];
      this.#firstPacket = 0;
      this.#storage = NOTHING;
      this.#start = 0;
      this.#end = 0;
      return;
    }
    this.#passPackets(this.#gone);
    // Now and then, so that a frame of very many packets is not moved at each of them.
    if (2 * this.#firstPacket > this.#packets.length) {
      this.#packets.splice(0, this.#firstPacket);
      this.#packetEnds.splice(0, this.#firstPacket);
      this.#firstPacket = 0;
    }
  }

  #passPackets(place: number): void {
    while (this.#packetEnds[this.#firstPacket]! <= place) this.#firstPacket++;
  }

  /** The packets that carried the bytes from `start` to `end`. They must be asked for in the order of the bytes. */
  packetsOf(start: number, end: number): number[] {
    this.#passPackets(this.#gone + start);
    const packets: number[] = [];
    for (let at = this.#firstPacket; at < this.#packets.length; at++) {
      const packet = this.#packets[at] ?? null;
      if (packet !== null) packets.push(packet);
      if (this.#packetEnds[at]! >= this.#gone + end) break;
    }
    return packets;
  }
}
