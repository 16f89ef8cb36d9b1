// Bounds what one server can have stored. Anybody can run one on the game's ports, and thousands of matches, ends or
// ratings fit into one packet, while each takes a while to be written.
import { type FrameEvent, ticksBetween } from '@orvane/capture';
import type { SessionState } from './state.ts';
import { warn } from './warnings.ts';

/** Many times what the game's servers send to the clients of one computer. */
const MAX_PACKETS = 32;
const WITHIN_SECONDS = 60;
const MAX_KINDS = 256;

/** Counts a packet that has something stored; true when its server has sent too many of its kind of late. */
export function isFlood(session: SessionState, frame: FrameEvent): boolean {
  const { packetId, src, arrivalTicks, tsResolution } = frame;
  const { storedFrom } = session;
  const times = storedFrom.getOrInsertComputed(`${packetId} ${src}`, () => []);
  if (storedFrom.size > MAX_KINDS) storedFrom.delete(storedFrom.keys().next().value!);
  // A clock that was set back must not hold up the server for hours.
  const isRecent = (ticks: bigint) =>
    Math.abs(ticksBetween(ticks, arrivalTicks, tsResolution)) <= WITHIN_SECONDS;
  if (times.length === MAX_PACKETS) {
    if (isRecent(times[0]!)) return true;
    times.shift();
  }
  times.push(arrivalTicks);
  if (times.length === MAX_PACKETS && isRecent(times[0]!)) {
    const message = `${MAX_PACKETS} packets ${packetId} came from ${src} within ${WITHIN_SECONDS} s: more are passed over`;
    warn(session, 'match', message, frame, null);
  }
  return false;
}
