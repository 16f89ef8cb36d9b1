// Which packets belong to a battle, to its draft and to the arena.
import {
  PID_BATTLE_NEXT_TURN_ACK,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_SELECT_SKILL_ACK,
  PID_BATTLE_SELECT_SKILL_NOT,
  PID_BATTLE_SELECT_SKILL_REQ,
  PID_BATTLE_START_NOT,
  PID_BATTLE_USE_NOVA_FORCE_NOT,
  PID_DRAFT_SNAPSHOT,
} from '@orvane/capture';

/** The first and the last id of the draft's packets. */
export const DRAFT_FIRST = PID_DRAFT_SNAPSHOT;
export const DRAFT_LAST = 1644;

/** The packets that tell what the units did in a battle. */
export const BATTLE_PACKET_IDS: ReadonlySet<number> = new Set([
  PID_BATTLE_START_NOT,
  PID_BATTLE_NEXT_TURN_ACK,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_USE_NOVA_FORCE_NOT,
]);

/** The packets with which a player chooses a skill and its target. */
export const SELECTION_PACKET_IDS: ReadonlySet<number> = new Set([
  PID_BATTLE_SELECT_SKILL_REQ,
  PID_BATTLE_SELECT_SKILL_ACK,
  PID_BATTLE_SELECT_SKILL_NOT,
]);

/** The packets that carry the actions and choices of a fight, in ranked play and in other game modes. */
export const BATTLE_ACTION_IDS: ReadonlySet<number> = BATTLE_PACKET_IDS.union(SELECTION_PACKET_IDS);

/** The first and the last id of each run of arena and battle packets. */
const ARENA_RANGES = [
  [210, 211],
  [600, 699],
  [1609, 1609],
  [1627, 1647],
  [1682, 1682],
  [1687, 1694],
  [1697, 1699],
] as const;

/** Whether a packet id belongs to arena and battle traffic; every other id is the lobby's. */
export function arenaPacket(packetId: number): boolean {
  return ARENA_RANGES.some(([first, last]) => packetId >= first && packetId <= last);
}
