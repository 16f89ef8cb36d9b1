// Limits how much one server can make Orvane store during a live capture. Anybody can run a server on the game's ports,
// and send thousands of invented matches that each take a while to be written.
import { type FrameEvent, ticksBetween } from '@orvane/capture';

/**
 * The most packets of one kind that are stored from one server within `STORED_SECONDS`. The game's servers send far
 * fewer.
 */
export const MAX_STORED = 32;
export const STORED_SECONDS = 60;

/** How many pairs of packet id and server are counted at once. The oldest pair is forgotten first. */
const MAX_KINDS = 256;

export class ServerFloods {
  /** The times of the latest packets, by packet id and server. */
  readonly #latest = new Map<string, bigint[]>();

  /**
   * Counts a packet from which something will be stored. After the answer 'last', further packets are refused for a
   * while.
   */
  count({
    packetId,
    direction,
    src,
    dst,
    arrivalTicks,
    tsResolution,
  }: FrameEvent): 'taken' | 'last' | 'refused' {
    const server = direction === 'client-to-server' ? dst : src;
    const times = this.#latest.getOrInsertComputed(`${packetId} ${server}`, () => []);
    if (this.#latest.size > MAX_KINDS) this.#latest.delete(this.#latest.keys().next().value!);
    // Without `Math.abs`, a clock that was set back would have the server refused for hours.
    const isRecent = (ticks: bigint) =>
      Math.abs(ticksBetween(ticks, arrivalTicks, tsResolution)) <= STORED_SECONDS;
    if (times.length === MAX_STORED) {
      if (isRecent(times[0]!)) return 'refused';
      times.shift();
    }
    times.push(arrivalTicks);
    return times.length === MAX_STORED && isRecent(times[0]!) ? 'last' : 'taken';
  }
}
