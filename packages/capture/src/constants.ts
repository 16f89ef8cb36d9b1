// Fixed numbers of the capture file formats, of the game's frames and of its packets.

export const SECTION_HEADER_BLOCK = 0x0a0d0d0a;
export const INTERFACE_BLOCK = 1;
export const OBSOLETE_PACKET_BLOCK = 2;
export const SIMPLE_PACKET_BLOCK = 3;
export const ENHANCED_PACKET_BLOCK = 6;
export const BYTE_ORDER_MAGIC = 0x1a2b3c4d;

export const OPTION_END = 0;
export const OPTION_TS_RESOLUTION = 9;

/** The first four bytes of a classic pcap file, read big-endian. */
export const CLASSIC_MAGICS: ReadonlyMap<number, { little: boolean; nanoseconds: boolean }> = new Map([
  [0xa1b2c3d4, { little: false, nanoseconds: false }],
  [0xd4c3b2a1, { little: true, nanoseconds: false }],
  [0xa1b23c4d, { little: false, nanoseconds: true }],
  [0x4d3cb2a1, { little: true, nanoseconds: true }],
]);

export const LINKTYPE_NULL = 0;
export const LINKTYPE_ETHERNET = 1;
export const LINKTYPE_RAW = 101;
export const LINKTYPE_LOOP = 108;
export const SUPPORTED_LINKTYPES: ReadonlySet<number> = new Set([
  LINKTYPE_NULL,
  LINKTYPE_ETHERNET,
  LINKTYPE_RAW,
  LINKTYPE_LOOP,
]);
export const LINKTYPE_MESSAGE =
  'Only Ethernet, raw IP or NULL/LOOP IPv4 capture is supported; select the normal Wi-Fi/Ethernet interface without monitor mode';

/** The largest pcapng block, and the largest packet of a classic file. */
export const MAX_CAPTURE_BYTES = 64 * 1024 * 1024;
/** The largest decoded body of a game frame. */
export const MAX_BODY_BYTES = 2 * 1024 * 1024;
export const DEFAULT_TS_RESOLUTION = 1_000_000;

export const START_MAGIC = Uint8Array.of(0xdd, 0xcc, 0xbb, 0xaa);
export const END_MAGIC = Uint8Array.of(0x44, 0x33, 0x22, 0x11);

// The ids of the game's packets. This room treats all packets alike; the rooms above read some of them. The client
// sends REQ packets, the server sends ACK and NOT packets.
export const PID_HEART_BEAT_REQ = 200;
export const PID_HEART_BEAT_ACK = 201;
export const PID_LOGIN_ACK = 403;
export const PID_BATTLE_LOAD_REQ = 600;
export const PID_BATTLE_LOAD_ACK = 601;
export const PID_BATTLE_LOAD_COMPLETE_REQ = 602;
export const PID_BATTLE_LOAD_COMPLETE_ACK = 603;
export const PID_BATTLE_START_NOT = 604;
export const PID_BATTLE_INTERLUDE_NOT = 605;
export const PID_BATTLE_NEXT_TURN_ACK = 607;
export const PID_BATTLE_NEXT_TURN_NOT = 608;
export const PID_BATTLE_SELECT_SKILL_REQ = 609;
export const PID_BATTLE_SELECT_SKILL_ACK = 610;
export const PID_BATTLE_SELECT_SKILL_NOT = 611;
export const PID_BATTLE_END_NOT = 612;
export const PID_BATTLE_GIVEUP_REQ = 616;
export const PID_BATTLE_GIVEUP_ACK = 617;
export const PID_BATTLE_USE_NOVA_FORCE_NOT = 630;
export const PID_DECK_SET_REQ = 1216;
export const PID_DECK_SET_ACK = 1217;
export const PID_PVP_START_BATTLE_NOT = 1609;
export const PID_DRAFT_SNAPSHOT = 1628;
export const PID_PRE_BAN_REQ = 1629;
export const PID_PRE_BAN_ACK = 1630;
export const PID_DRAFT_BAN_REQ = 1635;
export const PID_DRAFT_BAN_ACK = 1636;
export const PID_RANK_PVP_DATA_ACK = 1673;
export const PID_RANK_HISTORY_ACK = 1681;
export const PID_VERIFY_REQ = 1687;
export const PID_ARENA_VERIFY_ACK = 1688;
export const PID_ARENA_MATCHING_START_NOT = 1690;
export const PID_ARENA_MATCH_NOT = 1691;
export const PID_ARENA_RECONNECT_REQ = 1692;
export const PID_ARENA_RECONNECT_ACK = 1693;
export const PID_ARENA_CONNECTION_EXPIRED_NOT = 1694;
