// Reads the facts of boss fights out of decoded packets, by field position. A value that is missing or of another
// kind reads as null; nothing here throws.
import {
  at,
  type Decoded,
  type DecodedObject,
  type EncodedPacket,
  type EnumValue,
  orderedValues,
  PID_DECK_SET_ACK,
  type ProtocolSchema,
} from '@orvane/capture';
import { enumOf, listOf, type Path, typedValues, valueAt } from '../decoded-values.ts';
import { battleEndPositions, decodeKnownFrame } from '../match/readers.ts';
import type {
  BattleTag,
  EndEntry,
  EndFacts,
  GiveUpFacts,
  InfoFacts,
  LoadFacts,
  RaidRecord,
  SpawnRosterEntry,
  StartRequestFacts,
} from './types.ts';

/**
 * The fields by which fights are followed: whether a start was accepted, and which battle or deck a packet is about.
 */
export const POSITIONS = {
  startResult: [0],
  loadUid: [1, 0],
  loadBattleType: [1, 2],
  endUid: [1, 1],
  deckRequestType: [0, 0],
  deckAckType: [1, 0, 0],
} as const satisfies Record<string, Path>;

/** The packet of a frame, or null when it does not decode or the schema has no class for it. */
export function read(frame: EncodedPacket, schema: ProtocolSchema): DecodedObject | null {
  try {
    return decodeKnownFrame(frame, schema)[0];
  } catch {
    return null;
  }
}

// ---- Values. ----

function enumAt(object: Decoded, schema: ProtocolSchema, path: Path): EnumValue | null {
  return enumOf(valueAt(object, schema, path));
}

/** An id, or null. The game writes 0 if there is none. */
function uidAt(object: Decoded, schema: ProtocolSchema, path: Path): bigint | null {
  const value = valueAt(object, schema, path);
  return typeof value === 'bigint' && value !== 0n ? value : null;
}

function intOf(value: Decoded): number | null {
  return typeof value === 'number' && Number.isInteger(value) ? value : null;
}

function intAt(object: Decoded, schema: ProtocolSchema, path: Path): number | null {
  return intOf(valueAt(object, schema, path));
}

function boolOf(value: Decoded): boolean | null {
  return typeof value === 'boolean' ? value : null;
}

/** All entries that are read are also stored and shown. No real list of the game is nearly as long. */
const MAX_LISTED = 200;

function shortListOf(value: Decoded): Decoded[] {
  return listOf(value).slice(0, MAX_LISTED);
}

function intsOf(value: Decoded): number[] {
  return shortListOf(value)
    .map(intOf)
    .filter((item) => item !== null);
}

/** How many of the enum values have no name in the schema. */
export function unnamedCount(...readings: (EnumValue | null)[]): number {
  return readings.filter((reading) => reading !== null && reading.name === null).length;
}

// ---- The opening. ----

export function readStartRequest(object: Decoded, schema: ProtocolSchema): StartRequestFacts {
  return { raidGroup: intAt(object, schema, [0]), exStage: intAt(object, schema, [1]) };
}

export function readStartResult(object: Decoded, schema: ProtocolSchema): EnumValue | null {
  return enumAt(object, schema, POSITIONS.startResult);
}

/** The battle id that a load request asks for. */
export function readLoadRequest(object: Decoded, schema: ProtocolSchema): number | null {
  return intAt(object, schema, [0]);
}

export function readLoad(object: Decoded, schema: ProtocolSchema): BattleTag {
  return {
    uid: uidAt(object, schema, POSITIONS.loadUid),
    battleType: enumAt(object, schema, POSITIONS.loadBattleType),
  };
}

export function readLoadFacts(object: Decoded, schema: ProtocolSchema): LoadFacts {
  return {
    battleId: intAt(object, schema, [1, 3]),
    turnLimit: intAt(object, schema, [1, 8]),
    exEcho: intAt(object, schema, [1, 15]),
    enemyAtStart: intsOf(valueAt(object, schema, [1, 6, 5])),
    enemyJoining: intsOf(valueAt(object, schema, [1, 6, 6])),
    selfUid: uidAt(object, schema, [1, 5, 1, 0, 1]),
  };
}

export function readDeckType(packetId: number, object: Decoded, schema: ProtocolSchema): EnumValue | null {
  const { deckAckType, deckRequestType } = POSITIONS;
  return enumAt(object, schema, packetId === PID_DECK_SET_ACK ? deckAckType : deckRequestType);
}

/** The units of the first spawn among a battle start's actions. */
export function readSpawnRoster(object: Decoded, schema: ProtocolSchema): SpawnRosterEntry[] {
  const spawn = listOf(valueAt(object, schema, [0])).find(
    (action) => enumAt(action, schema, [1])?.name === 'Spawn',
  );
  if (spawn === undefined) return [];
  return [3, 4]
    .flatMap((roster) => shortListOf(valueAt(spawn, schema, [2, roster])))
    .flatMap((unit) => {
      const fields = orderedValues(unit, schema);
      const battleUnitId = intOf(at(fields, 11));
      if (battleUnitId === null) return [];
      const [templateId, leader, boss] = [at(fields, 1), at(fields, 12), at(fields, 13)];
      return [{ battleUnitId, templateId: intOf(templateId), leader: boolOf(leader), boss: boolOf(boss) }];
    });
}

// ---- The end. ----

export function readGiveUp(object: Decoded, schema: ProtocolSchema): GiveUpFacts {
  return {
    result: enumAt(object, schema, [0]),
    winner: enumAt(object, schema, [1, 0]),
    turn: intAt(object, schema, [1, 2]),
    teamBTurns: intAt(object, schema, [1, 8]),
  };
}

export function readEnd(object: Decoded, schema: ProtocolSchema): BattleTag {
  const { battleType } = battleEndPositions(schema);
  return {
    uid: uidAt(object, schema, POSITIONS.endUid),
    battleType: battleType === null ? null : enumAt(object, schema, [1, battleType]),
  };
}

export function readEndFacts(object: Decoded, schema: ProtocolSchema): EndFacts {
  const state = orderedValues(valueAt(object, schema, [1]), schema);
  const positions = battleEndPositions(schema);
  const int = (position: number) => intOf(at(state, position));
  const member = (position: number | null) => (position === null ? null : enumOf(at(state, position)));
  const entries = (position: number) =>
    shortListOf(at(state, position)).map((entry) => readEndEntry(entry, schema));
  return {
    battleId: int(0),
    uid: uidAt(object, schema, POSITIONS.endUid),
    turns: int(2),
    turnsEcho: int(3),
    teamBTurns: int(4),
    cleared: boolOf(at(state, 5)),
    shareBp: int(14),
    score: int(20),
    record: readRecord(at(state, 21), schema),
    winner: member(positions.winner),
    battleType: member(positions.battleType),
    reason: member(positions.reason),
    teamA: entries(15),
    teamB: entries(16),
  };
}

export function readEndEntry(value: Decoded, schema: ProtocolSchema): EndEntry {
  const fields = orderedValues(value, schema);
  const int = (position: number) => intOf(at(fields, position));
  const totals = orderedValues(at(listOf(at(fields, 7)), 0), schema);
  return {
    slot: int(0),
    battleUnitId: int(1),
    templateId: int(2),
    level: int(3),
    hpEnd: int(4),
    hpMax: int(5),
    down: boolOf(at(fields, 6)),
    dealt: intOf(at(totals, 1)),
    taken: intOf(at(totals, 2)),
    healed: intOf(at(totals, 3)),
    element: enumOf(at(fields, 8)),
  };
}

// ---- The raid's records. ----

/** Finds the fields by their declared types: their positions differ between generations of the protocol. */
export function readRecord(value: Decoded, schema: ProtocolSchema): RaidRecord | null {
  const fields = typedValues(value, schema);
  if (fields.length === 0) return null;
  const ints = fields.filter(([, { type }]) => type === 'int').map(([item]) => intOf(item));
  const lastOf = (type: string) => fields.findLast(([, field]) => field.type === type)?.[0] ?? null;
  return {
    raidGroup: at(ints, 0),
    gradeRaw: at(ints, 1),
    score: at(ints, 2),
    exStage: at(ints, 3),
    addedIntRaw: at(ints, 4),
    templates: intsOf(lastOf('List<int>')),
    gearUidCount: listOf(lastOf('List<long>')).length,
  };
}

export function readInfo(object: Decoded, schema: ProtocolSchema): InfoFacts {
  const fields = orderedValues(object, schema);
  const int = (position: number) => intOf(at(fields, position));
  return {
    result: enumOf(at(fields, 0)),
    seasonHigh: int(1),
    f2Raw: int(2),
    total: int(3),
    f4Raw: int(4),
    f5Raw: int(5),
    records: shortListOf(at(fields, 6))
      .map((record) => readRecord(record, schema))
      .filter((record) => record !== null),
    unexpectedFields: [7, 8].filter((position) => isFilled(at(fields, position), schema)).length,
  };
}

function isFilled(value: Decoded, schema: ProtocolSchema): boolean {
  if (Array.isArray(value)) return value.length > 0;
  return orderedValues(value, schema).some(
    (field) => field !== null && !(Array.isArray(field) && field.length === 0),
  );
}
