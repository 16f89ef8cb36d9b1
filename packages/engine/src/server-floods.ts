// Bounds what one server can have stored of a live capture. Anybody can run a server on the game's ports, and
// thousands of matches, ends or ratings fit into one packet, while each takes a while to be written.
import { type FrameEvent, ticksBetween } from '@orvane/capture';

/** Many times what the game's servers send to the clients of one computer. */
export const MAX_STORED = 32;
export const STORED_SECONDS = 60;

/** More kinds of packets and servers than anybody meets in `STORED_SECONDS`. */
const MAX_KINDS = 256;

export class ServerFloods {
  /** When the latest packets came, by their id and their server. */
  readonly #latest = new Map<string, bigint[]>();

  /** Counts a packet from which something is to be stored. 'last' is the last one that may be for a while. */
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
    // A clock that was set back must not hold up the server for hours.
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
