// How much of a fight is read: forty times what a long fight holds. Only crafted packets hold more. Unpacked, they grow
// to a thousand times their length, and would fill the memory.
import { decodeTransportBody, type EncodedPacket, MAX_BODY_BYTES } from '@orvane/capture';

export const MAX_FIGHT_BYTES = 16 * 1024 * 1024;
export const MAX_FIGHT_ACTIONS = 16_384;
export const MAX_FIGHT_HITS = 65_536;
/** Over all waves of a fight. Every board shows every unit. */
export const MAX_FIGHTERS = 256;

/** Unpacks the packets of one fight, and tells when they have come to more. */
export class Unpacker {
  #bytes = 0;

  get isTooLong(): boolean {
    return this.#bytes > MAX_FIGHT_BYTES;
  }

  bodyOf(packet: EncodedPacket): Uint8Array {
    // A packet that is damaged only at its very end has taken as much work as the longest packet.
    this.#bytes += MAX_BODY_BYTES;
    const body = decodeTransportBody(packet);
    this.#bytes += body.length - MAX_BODY_BYTES;
    return body;
  }
}
