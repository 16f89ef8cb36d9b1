// The game modes with boss fights. Their packets are known by name, and their ids are looked up in each generation of
// the protocol.
import {
  enumValues,
  PID_BATTLE_LOAD_ACK,
  PID_DECK_SET_REQ,
  type ProtocolSchema,
  schemaVersionOf,
} from '@orvane/capture';
import type { Path } from '../decoded-values.ts';
import { fieldTypeAt } from '../match/readers.ts';
import { POSITIONS } from './readers.ts';
import type { PveMode, PveModeRow } from './types.ts';

export const PVE_MODES: readonly PveModeRow[] = [
  {
    name: 'cosmo-gate',
    startRequestName: 'kNetPacket_RANKING_RAID_BATTLE_START_REQ',
    startAckName: 'kNetPacket_RANKING_RAID_BATTLE_START_ACK',
    battleType: 'NBT_PVE_RANKING_RAID',
    familyPrefix: 'kNetPacket_RANKING_RAID_',
    infoAckName: 'kNetPacket_RANKING_RAID_INFO_ACK',
    deckType: 'RankingRaid',
    record: true,
  },
  {
    name: 'cloister',
    startRequestName: 'kNetPacket_CLOISTER_BATTLE_START_REQ',
    startAckName: 'kNetPacket_CLOISTER_BATTLE_START_ACK',
    battleType: 'NBT_PVE_CLOISTER',
    familyPrefix: 'kNetPacket_CLOISTER_',
    infoAckName: null,
    deckType: null,
    record: false,
  },
];

const RESOLVED = new WeakMap<ProtocolSchema, readonly PveMode[]>();

/** Throws when the schema lacks a name that a mode needs. */
export function resolvePveModes(schema: ProtocolSchema): readonly PveMode[] {
  return RESOLVED.getOrInsertComputed(schema, () => PVE_MODES.map((row) => resolveMode(row, schema)));
}

function resolveMode(row: PveModeRow, schema: ProtocolSchema): PveMode {
  const { familyPrefix, infoAckName, deckType } = row;
  const family = Object.entries(schema.packet_ids)
    .filter(([, packet]) => packet.name.startsWith(familyPrefix))
    .map(([packetId]) => Number(packetId));
  return {
    ...row,
    startRequest: packetIdOf(schema, row.startRequestName),
    startAck: packetIdOf(schema, row.startAckName),
    infoAck: infoAckName === null ? null : packetIdOf(schema, infoAckName),
    battleTypeValue: enumMember(schema, PID_BATTLE_LOAD_ACK, POSITIONS.loadBattleType, row.battleType),
    deckTypeValue:
      deckType === null ? null : enumMember(schema, PID_DECK_SET_REQ, POSITIONS.deckRequestType, deckType),
    family,
  };
}

/** The lowest id of a packet by its name: an object lists its numeric keys ascending. */
export function packetIdOf(schema: ProtocolSchema, name: string): number {
  const found = Object.entries(schema.packet_ids).find(([, packet]) => packet.name === name);
  if (found === undefined) throw new Error(`schema ${schemaVersionOf(schema)}: no packet ${name}`);
  return Number(found[0]);
}

/** The number of an enum's member. The enum is the type of the field at `path` in the packet. */
export function enumMember(schema: ProtocolSchema, packetId: number, path: Path, name: string): number {
  const members = Object.entries(enumValues(schema, fieldTypeAt(schema, packetId, path) ?? ''));
  const found = members.find(([, member]) => member === name);
  if (found === undefined) {
    const place = `packet ${packetId} f${path.join('.f')}`;
    throw new Error(`schema ${schemaVersionOf(schema)}: no enum member ${name} at ${place}`);
  }
  return Number(found[0]);
}
