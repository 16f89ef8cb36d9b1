// Puts faults into what was played, frame by frame: packets that no longer decode, and packets nobody knows.
import { frameOf } from './frame.ts';
import type { Played, PlayedFrame } from './types.ts';

const UNKNOWN_ID = 9001;

/** Cuts the last byte off the packets with this id. */
export function withUndecodable(played: Played, packetId: number): Played {
  const frames = played.frames.map((frame) =>
    frame.packetId === packetId ? withPacket(frame, frame.packet.subarray(0, -1)) : frame,
  );
  return { ...played, frames };
}

/**
 * Adds packets with an unknown id from the server, spread evenly over `seconds`. They begin right after the first
 * packet with the id `after`, on its connection.
 */
export function withUnknown(
  played: Played,
  count: number,
  { after, seconds }: { after: number; seconds: number },
): Played {
  const first = played.frames.find(({ packetId }) => packetId === after);
  if (first === undefined) throw new Error(`no packet ${after} was played`);
  const added = Array.from({ length: count }, (_, index): PlayedFrame => {
    const frame = {
      ...first,
      at: first.at + 1 + Math.floor((index * seconds * 1e6) / count),
      packetId: UNKNOWN_ID,
      sequence: 1_000_000n + BigInt(index),
      compressed: false,
    };
    return withPacket(frame, Uint8Array.of(index & 0xff, 1, 2, 3));
  });
  return { ...played, frames: [...played.frames, ...added].sort((a, b) => a.at - b.at) };
}

function withPacket(frame: PlayedFrame, packet: Uint8Array): PlayedFrame {
  return { ...frame, packet, bytes: frameOf(frame.packetId, frame.sequence, frame.compressed, packet) };
}
