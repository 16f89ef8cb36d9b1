// Which frames are another game mode's, and which of them lie in one packet with frames that are not.
import { isClaimed } from './frame-kinds.ts';
import type { Attributed, OpenPacket, SessionState } from './state.ts';

/** Puts a frame among those that end in the same packet, and settles the packet that its flow has left. */
export function joinPacket(session: SessionState, att: Attributed): void {
  const { flowKey, packetIndexes } = att.frame;
  const last = packetIndexes.at(-1);
  if (last === undefined) return;
  const open = session.openPackets.get(flowKey);
  if (open !== undefined) {
    if (packetIndexes.includes(open.index)) open.frames.push(att);
    if (open.index === last) return;
    leavePacket(session, open);
  }
  session.openPackets.set(flowKey, { index: last, frames: [att] });
}

/** Tells each frame of a packet which others in it are another mode's, now that no more frames end there. */
export function leavePacket(session: SessionState, { frames }: OpenPacket): void {
  if (frames.length < 2) return;
  const { claimer } = session.settings;
  const claimed = frames.filter((att) => isClaimed(claimer, att));
  if (claimed.length === 0 || claimed.length === frames.length) return;
  const others = new Set(claimed);
  for (const att of frames) {
    if (!others.has(att)) att.shared = [...att.shared, claimed];
  }
}

/** The frames of other modes that lie in one packet with any of the frames given. */
export function claimedBeside(session: SessionState, frames: readonly Attributed[]): Attributed[] {
  const { claimer } = session.settings;
  const beside = new Set(frames.flatMap((att) => att.shared.flat()));
  const given = new Set(frames);
  for (const open of session.openPackets.values()) {
    if (!open.frames.some((att) => given.has(att))) continue;
    for (const att of open.frames) if (isClaimed(claimer, att)) beside.add(att);
  }
  return [...beside];
}
