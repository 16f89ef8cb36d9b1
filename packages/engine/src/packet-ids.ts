// The packet ids that match assembly reads besides the shared ones, and which ids are arena and battle traffic.

export const PID_ARENA_VERIFY_ACK = 1688;
export const PID_ARENA_MATCHING_START_NOT = 1690;
export const PID_ARENA_CONNECTION_EXPIRED_NOT = 1694;

/** The first and the last id of the draft's packets. */
export const DRAFT_FIRST = 1628;
export const DRAFT_LAST = 1644;

/** The packets in which a battle is fought, of whatever game mode. */
export const BATTLE_ACTION_IDS: ReadonlySet<number> = new Set([604, 607, 608, 609, 610, 611, 630]);

/** Whether a packet id belongs to arena and battle traffic; every other id is the lobby's. */
export function arenaPacket(packetId: number): boolean {
  if (packetId < 1609) return (packetId >= 600 && packetId <= 699) || packetId === 210 || packetId === 211;
  return (
    packetId === 1609 ||
    (packetId >= 1627 && packetId <= 1647) ||
    packetId === 1682 ||
    (packetId >= 1687 && packetId <= 1694) ||
    (packetId >= 1697 && packetId <= 1699)
  );
}
