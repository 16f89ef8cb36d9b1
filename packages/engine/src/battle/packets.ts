// Finds the actions, the Nova Force uses and the skill selections in the frames of a fight.
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@orvane/base';
import {
  at,
  type Decoded,
  type DecodedObject,
  type NonFiniteCounter,
  orderedValues,
  PID_BATTLE_NEXT_TURN_ACK,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_SELECT_SKILL_REQ,
  PID_BATTLE_START_NOT,
  PID_BATTLE_USE_NOVA_FORCE_NOT,
  type ProtocolSchema,
  pyIsInt,
} from '@orvane/capture';
import { addIssue, listOf } from '../decoded-values.ts';
import { MAX_FIGHT_ACTIONS, Unpacker } from '../fight-limits.ts';
import { decodeKnownBody, packetClassForId } from '../match/readers.ts';
import { BATTLE_ACTION_IDS, SELECTION_PACKET_IDS } from '../packet-ids.ts';
import { type FramePlace, framePlace, lobbyBattleFrames, placeKey } from './frames.ts';
import { type RawSelection, readSelection } from './selections.ts';
import type { Labeller } from './snapshots.ts';
import type { BattleFrame, UndecodablePacket } from './types.ts';

/** The position of the action list in each kind of packet that has one. */
const ACTION_LIST_INDEX: ReadonlyMap<number, number> = new Map([
  [PID_BATTLE_START_NOT, 0],
  [PID_BATTLE_NEXT_TURN_ACK, 2],
  [PID_BATTLE_NEXT_TURN_NOT, 0],
]);

/** How many lost packets and actions are listed: nobody reads a longer list. */
const MAX_LOST = 1000;

/** Identifies a packet of the fight, to report what could not be read from it. */
export interface PacketSource {
  packetId: number;
  place: FramePlace;
}

export interface KeptAction extends PacketSource {
  id: bigint;
  fields: Decoded[];
}

export interface NovaUse extends PacketSource {
  packet: Decoded;
}

/** What a battle log tells besides the fight itself: issues, and packets that could not be read. */
export interface Remarks {
  label: Labeller;
  issues: string[];
  undecodable: UndecodablePacket[];
  nonFinite: NonFiniteCounter;
}

/** What the frames of a fight contain, before the actions are read. */
export interface FightPackets {
  actions: KeptAction[];
  novas: NovaUse[];
  selections: RawSelection[];
  serverFlows: Set<string>;
  leftOut: number;
  isCut: boolean;
}

export function lose(
  { packetId, place }: PacketSource,
  error: string,
  to: { undecodable: UndecodablePacket[]; issues: string[] },
): void {
  const frameSequence = String(place.sequence);
  if (to.undecodable.length < MAX_LOST) to.undecodable.push({ packetId, frameSequence, error });
  addIssue(to.issues, `Packet ${packetId} (sequence ${frameSequence}): ${error}`);
}

/**
 * Keeps one copy of everything, since the server may repeat a part of the fight after a reconnect. Copies of an action
 * have the same id; those of a Nova Force use, which has no id, have the same bytes.
 */
export function collectPackets(
  frames: readonly BattleFrame[],
  schema: ProtocolSchema,
  remarks: Remarks,
): FightPackets {
  const outside = lobbyBattleFrames(frames);
  const serverFlows = new Set<string>();
  const selections = new Map<string, RawSelection>();
  const novas = new Map<string, NovaUse>();
  const actions = new Map<bigint, KeptAction>();
  const unpacker = new Unpacker();
  let isCut = false;
  for (const frame of frames) {
    const { packetId } = frame;
    if (!BATTLE_ACTION_IDS.has(packetId) || outside.has(frame)) continue;
    if (unpacker.isTooLong || actions.size > MAX_FIGHT_ACTIONS) {
      isCut = true;
      break;
    }
    const place = framePlace(frame);
    // A skill request comes from the client, all the others from the server.
    if (packetId !== PID_BATTLE_SELECT_SKILL_REQ) serverFlows.add(place.flow);
    const unpacked = unpack(frame, place, unpacker, schema, remarks);
    if (unpacked === null) continue;
    const { body, packet } = unpacked;
    if (SELECTION_PACKET_IDS.has(packetId)) {
      // A frame that is in the list twice is one selection.
      const selection = readSelection(packetId, place, packet, schema, remarks.label);
      selections.set(`${packetId} ${placeKey(place)}`, selection);
    } else if (packetId === PID_BATTLE_USE_NOVA_FORCE_NOT) {
      novas.getOrInsert(body.toHex(), { packetId, place, packet });
    } else {
      const list = at(orderedValues(packet, schema), ACTION_LIST_INDEX.get(packetId)!);
      keepActions(listOf(list), { packetId, place }, actions, schema, remarks);
    }
  }
  return {
    actions: [...actions.values()],
    novas: [...novas.values()],
    selections: [...selections.values()],
    serverFlows,
    leftOut: outside.size,
    isCut,
  };
}

/**
 * Unpacks and decodes a packet. Null if the schema has no class for it, or if it does not decode, which is reported.
 */
function unpack(
  frame: BattleFrame,
  place: FramePlace,
  unpacker: Unpacker,
  schema: ProtocolSchema,
  remarks: Remarks,
): { body: Uint8Array; packet: DecodedObject } | null {
  const { packetId } = frame;
  // Asked before the body is unpacked: a packet that nobody can read must not use up what the `unpacker` allows, nor
  // count as lost.
  if (packetClassForId(schema, packetId) === null) return null;
  try {
    const body = unpacker.bodyOf(frame);
    return { body, packet: decodeKnownBody(packetId, body, schema, remarks.nonFinite)! };
  } catch (error) {
    const why = errorMessage(error);
    if (SELECTION_PACKET_IDS.has(packetId)) {
      addIssue(
        remarks.issues,
        `Packet ${packetId} (sequence ${place.sequence}): ${why}; a skill selection, so the fight's actions are whole without it`,
      );
    } else {
      lose({ packetId, place }, why, remarks);
    }
    return null;
  }
}

/** Keeps the first copy of every action. A copy with other content is reported as lost. */
function keepActions(
  list: readonly Decoded[],
  source: PacketSource,
  actions: Map<bigint, KeptAction>,
  schema: ProtocolSchema,
  remarks: Remarks,
): void {
  for (const [index, record] of list.entries()) {
    if (record === null) {
      const error = `the action list holds a null entry at index ${index}, so whatever action it stood for is not in the log`;
      lose(source, error, remarks);
      continue;
    }
    const fields = orderedValues(record, schema);
    const id = at(fields, 0);
    if (!pyIsInt(id)) {
      const error = `the action at index ${index} of the action list has no action id, so it is not in the log`;
      lose(source, error, remarks);
      continue;
    }
    const kept = actions.get(BigInt(id));
    if (kept === undefined) {
      actions.set(BigInt(id), { ...source, id: BigInt(id), fields });
    } else if (!isDeepStrictEqual(kept.fields, fields)) {
      const error =
        `action ${id} repeats the id of an action in packet ${kept.packetId} ` +
        `(sequence ${kept.place.sequence}) with other content, so it is not in the log`;
      lose(source, error, remarks);
    }
  }
}
