// How much of a fight is read: forty times what a long fight holds. Only crafted packets hold more. They can unpack to
// a thousand times their length, and would fill the memory.
import { decodeTransportBody, type EncodedPacket, MAX_BODY_BYTES } from '@orvane/capture';

export const MAX_FIGHT_BYTES = 16 * 1024 * 1024;
export const MAX_FIGHT_ACTIONS = 16_384;
export const MAX_FIGHT_HITS = 65_536;
/**
 * The most units in all waves of a fight together. Every board lists all its units again, so more would fill the
 * memory.
 */
export const MAX_FIGHTERS = 256;

/** Unpacks the packets of one fight, and tells when they are longer than `MAX_FIGHT_BYTES` together. */
export class Unpacker {
  #bytes = 0;

  get isTooLong(): boolean {
    return this.#bytes > MAX_FIGHT_BYTES;
  }

  bodyOf(packet: EncodedPacket): Uint8Array {
    // A packet that fails to unpack counts as the longest possible one: it may have taken as much work.
    this.#bytes += MAX_BODY_BYTES;
    const body = decodeTransportBody(packet);
    this.#bytes += body.length - MAX_BODY_BYTES;
    return body;
  }
}
