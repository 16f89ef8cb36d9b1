// How much a fight can hold, with much to spare. Crafted packets grow to a thousand times what they bring when they are
// unpacked, and all of it would be read and kept.
import { decodeTransportBody, type EncodedPacket, MAX_BODY_BYTES } from '@orvane/capture';

/** Some ten times what the longest fights hold. */
export const MAX_FIGHT_BYTES = 8 * 1024 * 1024;
export const MAX_FIGHT_ACTIONS = 4096;
/** Four for each of them. */
export const MAX_FIGHT_HITS = 16_384;
/** Boss fights are shorter. */
export const MAX_BOSS_FIGHT_BYTES = 2 * 1024 * 1024;
/** Each packet of a fight is read in one go. */
export const MAX_TURN_BYTES = 256 * 1024;

/** Unpacks the packets of one fight, and tells when they have come to more. */
export class Unpacker {
  readonly #longest: number;
  readonly #most: number;
  #bytes = 0;

  constructor(longest = MAX_BODY_BYTES, most = MAX_FIGHT_BYTES) {
    this.#longest = longest;
    this.#most = most;
  }

  get isTooLong(): boolean {
    return this.#bytes > this.#most;
  }

  bodyOf(packet: EncodedPacket): Uint8Array {
    // What is too long, or turns out to be damaged at its very end, has taken as much work as the longest.
    this.#bytes += this.#longest;
    const body = decodeTransportBody(packet, this.#longest);
    this.#bytes += body.length - this.#longest;
    return body;
  }
}
