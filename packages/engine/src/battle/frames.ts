// Picks the frames of a fight and orders them by where they stood in the capture.
import { connectionKey, PID_PVP_START_BATTLE_NOT } from '@orvane/capture';
import { arenaPacket, BATTLE_ACTION_IDS } from '../packet-ids.ts';
import type { BattleFrame } from './types.ts';

/**
 * The battle frames of fights outside ranked play, such as boss fights: they came over a lobby connection, while
 * another connection has a ranked battle's start. Empty for a capture without a ranked battle.
 */
export function lobbyBattleFrames<Frame extends BattleFrame>(frames: readonly Frame[]): Set<Frame> {
  const byConnection = Map.groupBy(frames, ({ flow, flowKey }) => (flow ? connectionKey(flow) : flowKey));
  const connections = [...byConnection.values()];
  const isRanked = (sent: Frame[]) => sent.some(({ packetId }) => packetId === PID_PVP_START_BATTLE_NOT);
  const isLobby = (sent: Frame[]) => sent.some(({ packetId }) => !arenaPacket(packetId));
  if (!connections.some(isRanked)) return new Set();
  const outside = connections.filter((sent) => isLobby(sent) && !isRanked(sent));
  return new Set(outside.flat().filter(({ packetId }) => BATTLE_ACTION_IDS.has(packetId)));
}

/** Where a frame stood in the capture: all that is kept of it beside what its packet told. */
export interface FramePlace {
  flow: string;
  sequence: bigint;
  arrival: bigint | null;
}

export function framePlace(frame: BattleFrame): FramePlace {
  return { flow: frame.flowKey, sequence: frame.sequence, arrival: frame.arrivalTicks };
}

export function placeKey(place: FramePlace): string {
  return `${place.flow}#${place.sequence}`;
}

export function comparePlaces(a: FramePlace, b: FramePlace): number {
  if (a.flow === b.flow) return Number(a.sequence - b.sequence);
  if (a.arrival !== null && b.arrival !== null && a.arrival !== b.arrival) {
    return a.arrival < b.arrival ? -1 : 1;
  }
  // Nothing tells which frame came first, but the order must be the same each time.
  return a.flow < b.flow ? -1 : 1;
}
