// Reads decoded packets by the position of their fields, and makes the parts of a match record from them.
import { firstPast } from '@orvane/base';
import {
  at,
  type Decoded,
  type DecodedObject,
  DecodeError,
  decodeSchemaPacket,
  decodeTransportBody,
  dictGet,
  type EncodedPacket,
  enumName,
  enumValues,
  type FrameEvent,
  genericNumbered,
  isDict,
  type NonFiniteCounter,
  type Numbered,
  orderedValues,
  PID_BATTLE_END_NOT,
  type ProtocolSchema,
  pyIndex,
  pyIsInstanceInt,
  pyIsInt,
  pyOrEmptyList,
  pyRound2,
  pyTimes,
  pyTruthy,
  streamKey,
} from '@orvane/capture';
import { fieldsOf, listOf, type Path, valueAt } from '../decoded-values.ts';
import type {
  BattleEventRecord,
  DraftCandidate,
  DraftParticipant,
  DraftSnapshotRecord,
  EnumLike,
  GearRecord,
  Integer,
  ObservedRelation,
  ProfileRecord,
  RawRecord,
  RotationEntry,
  SideRecord,
  StatRecord,
  UnitRecord,
} from '../types.ts';

/** What is read from a packet with the player's rank data: so far, only the rating. */
interface RankDataReading {
  /** In Python a boolean counts as an integer, and so it does in the record. */
  rating: Integer | boolean | null;
}

/** The positions of three enum fields in the state record of a battle's end; null if the schema has no such field. */
interface EndFieldPositions {
  winner: number | null;
  battleType: number | null;
  reason: number | null;
}

const PERCENT_STATS: ReadonlySet<string> = new Set([
  'NST_NV_RATE_ATK',
  'NST_NV_RATE_HP',
  'NST_NV_RATE_DEF',
  'NST_RATE_CRITICAL',
  'NST_RATE_CRITICAL_DAMAGE',
  'NST_RATE_EFFECT_HIT',
  'NST_RATE_EFFECT_EVADE',
]);

const DISPLAY_NAMES: ReadonlyMap<string, string> = new Map([
  ['NST_ATK', 'ATK'],
  ['NST_HP', 'HP'],
  ['NST_DEF', 'DEF'],
  ['NST_TURN_SPEED', 'SPD'],
  ['NST_NV_RATE_ATK', 'ATK'],
  ['NST_NV_RATE_HP', 'HP'],
  ['NST_NV_RATE_DEF', 'DEF'],
  ['NST_RATE_CRITICAL', 'CRIT Rate'],
  ['NST_RATE_CRITICAL_DAMAGE', 'CRIT DMG'],
  ['NST_RATE_EFFECT_HIT', 'Effect Hit'],
  ['NST_RATE_EFFECT_EVADE', 'Effect RES'],
]);

// ---- Frames to packets. ----

export function packetClassForId(schema: ProtocolSchema, packetId: number): string | null {
  return schema.packet_ids[String(packetId)]?.class ?? null;
}

/** The declared type at a path of a packet. */
export function fieldTypeAt(schema: ProtocolSchema, packetId: number, path: Path): string | null {
  return path.reduce<string | null>(
    (type, position) => fieldsOf(schema, type ?? '')[position]?.type ?? null,
    packetClassForId(schema, packetId),
  );
}

/**
 * Decodes one frame: the packet and its body, or two nulls if the schema has no class for the packet id. Only if a
 * counter is given, NaN and infinite floats become texts.
 */
export function decodeKnownFrame(
  frame: EncodedPacket,
  schema: ProtocolSchema,
  counter: NonFiniteCounter | null = null,
): [DecodedObject, Uint8Array] | [null, null] {
  if (packetClassForId(schema, frame.packetId) === null) return [null, null];
  const body = decodeTransportBody(frame);
  return [decodeKnownBody(frame.packetId, body, schema, counter)!, body];
}

/** Decodes the unpacked body of a packet; null if the schema has no class for it. */
export function decodeKnownBody(
  packetId: number,
  body: Uint8Array,
  schema: ProtocolSchema,
  counter: NonFiniteCounter | null = null,
): DecodedObject | null {
  const className = packetClassForId(schema, packetId);
  if (className === null) return null;
  // A count of its own: a packet with bytes left over fails below, and must add nothing to the caller's count.
  const found = { nonFiniteFloats: 0 };
  const [packet, consumed] = decodeSchemaPacket(body, className, schema, counter && found);
  if (consumed < body.length) {
    throw new DecodeError(`Packet ${packetId} decoded ${consumed}/${body.length} bytes`);
  }
  if (counter) counter.nonFiniteFloats += found.nonFiniteFloats;
  return packet;
}

export function nonFiniteWarning(count: number): string {
  return `${count} non-finite float reading(s) decoded as "NaN"/"Infinity"/"-Infinity"`;
}

// ---- Sides, units and their gear. ----

export function profileFromPlayerInfo(info: Decoded, schema: ProtocolSchema): ProfileRecord | null {
  const profile = orderedValues(valueAt(info, schema, [0]), schema);
  if (profile.length === 0) return null;
  return {
    uid: at(profile, 1),
    name: at(profile, 3),
    profile_text: at(profile, 4),
    region: at(profile, 18),
    guild: valueAt(info, schema, [1, 1]),
  };
}

function enumLike(value: Decoded): EnumLike {
  return { value: isDict(value) ? dictGet(value, 'value') : value, name: enumName(value) };
}

function percentage(raw: Decoded): number {
  return pyRound2(pyTimes(raw, 0.01));
}

export function normalizeStat(stat: Decoded, schema: ProtocolSchema): StatRecord | null {
  const values = orderedValues(stat, schema);
  if (values.length < 2) return null;
  const { value: id, name } = enumLike(at(values, 0));
  const raw = at(values, 1);
  const percent = name !== null && PERCENT_STATS.has(name);
  return {
    stat_id: id,
    stat: name,
    name: name === null ? null : (DISPLAY_NAMES.get(name) ?? name),
    value: percent ? percentage(raw) : raw,
    unit: percent ? '%' : null,
    value_raw: raw,
  };
}

export function normalizeGear(gear: Decoded, schema: ProtocolSchema): GearRecord | RawRecord {
  const values = orderedValues(gear, schema);
  if (values.length < 9) return { raw: genericNumbered(gear, schema) };
  const substats = pyOrEmptyList<Decoded>(at(values, 6))
    .map((stat) => normalizeStat(stat, schema))
    .filter((stat) => stat !== null);
  return {
    uid: at(values, 0),
    template_id: at(values, 1),
    level: at(values, 2),
    level_raw: at(values, 2),
    state_long_raw: at(values, 3),
    flag_raw: at(values, 4),
    main_stat: normalizeStat(at(values, 5), schema),
    substats,
    linked_unit_template_id: at(values, 7),
    tail_int_raw: at(values, 8),
  };
}

/** The list that a wrapper record holds as its first value. */
function wrappedList(wrapper: Decoded, schema: ProtocolSchema): Decoded[] {
  return listOf(valueAt(wrapper, schema, [0]));
}

function journeyStats(wrapper: Decoded, schema: ProtocolSchema): UnitRecord['stellar_archive_journey_stats'] {
  if (wrapper === null) return null;
  const journey = wrappedList(wrapper, schema);
  return {
    strength: at(journey, 0),
    vitality: at(journey, 1),
    endurance: at(journey, 2),
    focus: at(journey, 3),
    protection: at(journey, 4),
    raw: journey,
  };
}

function statVector(wrapper: Decoded, schema: ProtocolSchema): UnitRecord['derived_stat_vector'] {
  if (wrapper === null) return null;
  const vector = wrappedList(wrapper, schema);
  const rate = (raw: Decoded) => (raw === null ? null : percentage(raw));
  return {
    hp: at(vector, 0),
    atk: at(vector, 2),
    def: at(vector, 3),
    hp_rate: rate(at(vector, 12)),
    atk_rate: rate(at(vector, 14)),
    def_rate: rate(at(vector, 15)),
    hp_rate_raw: at(vector, 12),
    atk_rate_raw: at(vector, 14),
    def_rate_raw: at(vector, 15),
    raw: vector,
  };
}

/**
 * The fields of a unit that no member of its record names. Throws if the protocol gives a unit no field 17 or 19: the
 * positions may then mean something else, so the match is held.
 */
function unmappedFields(generic: Numbered[]): Record<string, Numbered> {
  const unmapped: Record<string, Numbered> = { f17: pyIndex(generic, 17), f19: pyIndex(generic, 19) };
  for (let index = 21; index < generic.length; index += 1) unmapped[`f${index}`] = at(generic, index);
  return unmapped;
}

export function normalizeUnit(unit: Decoded, schema: ProtocolSchema): UnitRecord | RawRecord {
  const values = orderedValues(unit, schema);
  if (values.length < 9) return { raw: genericNumbered(unit, schema) };
  const value = (index: number) => at(values, index);
  const generic = values.map((field) => genericNumbered(field, schema));
  const equipment = pyOrEmptyList<Decoded>(value(8))
    .filter(pyTruthy)
    .map((gear) => normalizeGear(gear, schema));
  return {
    unit_kind: enumName(value(0)),
    template_id: value(1),
    raw_fields: Object.fromEntries(generic.map((field, index) => [`f${index}`, field])),
    raw_ints: { f2: value(2), f3: value(3), f4: value(4), f5: value(5), f6: value(6) },
    progression: {
      level: value(2),
      limit_break: value(3),
      stellar_sigil_stage: value(4),
      resonance_stage: value(5),
      affection_level: value(6),
    },
    skill_levels: listOf(value(7)),
    equipment,
    stellar_archive_journey_stats: journeyStats(value(9), schema),
    potentials_raw: pyOrEmptyList<Decoded>(value(10)).map((potential) => genericNumbered(potential, schema)),
    battle_unit_id: value(11),
    battle_flags: {
      is_leader: value(12),
      is_boss: value(13),
      is_elite: value(14),
      is_ai_controlled: value(15),
    },
    team_side: enumLike(value(16)),
    // An enum field that is null still becomes an object. Only if the unit has no such field, the member is null.
    adjust_type: values.length > 20 ? enumLike(value(20)) : null,
    derived_stat_vector: statVector(value(18), schema),
    unmapped: unmappedFields(generic),
  };
}

export function normalizeSide(side: Decoded, schema: ProtocolSchema): SideRecord | RawRecord {
  const values = orderedValues(side, schema);
  if (values.length < 3) return { raw: genericNumbered(side, schema) };
  const units = pyOrEmptyList<Decoded>(at(values, 2))
    .filter(pyTruthy)
    .map((unit) => normalizeUnit(unit, schema));
  return { team: enumName(at(values, 0)), profile: profileFromPlayerInfo(at(values, 1), schema), units };
}

// ---- Battle events, ratings, draft and rotation. ----

export function normalizeEvent(
  event: Decoded,
  frameSequence: bigint,
  schema: ProtocolSchema,
): BattleEventRecord {
  const values = orderedValues(event, schema);
  const type = enumLike(at(values, 1));
  const slot = values.findIndex((value, index) => index >= 2 && value !== null);
  return {
    event_id: at(values, 0),
    type_id: type.value,
    type: type.name,
    frame_sequence: frameSequence,
    payload_slot: slot < 0 ? null : slot - 2,
    payload: slot < 0 ? null : genericNumbered(at(values, slot), schema),
  };
}

export function normalizeRankPvpDataAck(packet: Decoded, schema: ProtocolSchema): RankDataReading {
  const rating = valueAt(packet, schema, [2, 1]);
  return { rating: pyIsInstanceInt(rating) ? rating : null };
}

/** The value, or the number of an enum value, if it is a 32-bit integer; otherwise null. */
function small(value: Decoded): number | null {
  const integer = enumLike(value).value;
  if (!pyIsInt(integer)) return null;
  return integer >= -2147483648 && integer < 2147483648 ? Number(integer) : null;
}

function candidates(value: Decoded, limit: number): (number | null)[] {
  if (!Array.isArray(value) || value.length > limit) {
    throw new DecodeError('Oversized or missing draft candidate list');
  }
  return value.map(small);
}

function unitCandidates(value: Decoded, schema: ProtocolSchema): DraftCandidate[] {
  if (!Array.isArray(value) || value.length > 10) {
    throw new DecodeError('Oversized or missing draft unit candidate list');
  }
  return value.map((candidate) => {
    const fields = orderedValues(candidate, schema).slice(0, 6);
    return Object.fromEntries(
      fields.map((field, index) => [
        `f${index}`,
        index === 5 && Array.isArray(field) ? candidates(field, 20) : small(field),
      ]),
    );
  });
}

function draftParticipant(participant: Decoded, schema: ProtocolSchema): DraftParticipant {
  const values = orderedValues(participant, schema);
  if (values.length < 7) throw new DecodeError('Unrecognized draft participant shape');
  return {
    team: enumName(at(values, 0)),
    f2: candidates(at(values, 2), 10),
    f5: small(at(values, 5)),
    f6: small(at(values, 6)),
    f3: unitCandidates(at(values, 3), schema),
    f4: unitCandidates(at(values, 4), schema),
  };
}

export function draftSnapshot(snapshot: Decoded, schema: ProtocolSchema): DraftSnapshotRecord | null {
  if (snapshot === null) return null;
  const values = orderedValues(snapshot, schema);
  const participants = at(values, 6);
  if (!Array.isArray(participants) || participants.length > 2) {
    throw new DecodeError('Unrecognized draft snapshot shape');
  }
  return {
    phase: enumName(at(values, 1)),
    active_team: enumName(at(values, 4)),
    participants: participants.map((participant) => draftParticipant(participant, schema)),
  };
}

export function rotationList(packet: Decoded, schema: ProtocolSchema): RotationEntry[] {
  const values = orderedValues(packet, schema);
  if (values.length !== 9 || enumName(at(values, 0)) !== 'NEC_OK') {
    throw new DecodeError('Rotation response is not a recognized successful ACK');
  }
  const wrapper = orderedValues(at(values, 8), schema);
  const rows = at(wrapper, 0);
  if (wrapper.length !== 1 || !Array.isArray(rows) || rows.length > 16) {
    throw new DecodeError('Rotation list missing or unrecognized');
  }
  const levels = new Map<number, number>();
  for (const row of rows) {
    const fields = orderedValues(row, schema);
    if (fields.length !== 3 || !fields.every(pyIsInt)) throw new DecodeError('Unrecognized rotation entry');
    const [gameId, level, reserved] = fields.map(Number) as [number, number, number];
    // Only champions are ever on the list, and their ids lie between these.
    const valid = gameId >= 1000 && gameId <= 3100 && level >= 1 && level <= 4 && reserved === 0;
    if (!valid || levels.has(gameId)) {
      throw new DecodeError('Invalid rotation entry; check catalog/schema drift');
    }
    levels.set(gameId, level);
  }
  return [...levels]
    .map(([gameId, level]) => ({ game_id: gameId, level }))
    .sort((left, right) => left.game_id - right.game_id);
}

// ---- The battle end. ----

const END_POSITIONS = new WeakMap<ProtocolSchema, EndFieldPositions>();

export function battleEndPositions(schema: ProtocolSchema): EndFieldPositions {
  return END_POSITIONS.getOrInsertComputed(schema, findEndPositions);
}

/** Finds the fields by the member names of their enums: their positions change when the game adds fields. */
function findEndPositions(schema: ProtocolSchema): EndFieldPositions {
  const positions: EndFieldPositions = { winner: null, battleType: null, reason: null };
  const state = fieldsOf(schema, fieldTypeAt(schema, PID_BATTLE_END_NOT, [1]) ?? '');
  state.forEach(({ type, kind }, position) => {
    if (kind !== 'enum') return;
    const names = Object.values(enumValues(schema, type));
    // The order of these checks counts: a field takes the first role that is still free.
    if (positions.winner === null && names.includes('AteamWin')) positions.winner = position;
    else if (positions.reason === null && names.includes('GiveUpBattle')) positions.reason = position;
    else if (positions.battleType === null && names.some((name) => name.startsWith('NBT_'))) {
      positions.battleType = position;
    }
  });
  return positions;
}

/** The match id that a battle's end names, or null. The game writes 0 if there is none. */
export function battleEndMatchId(end: Decoded, schema: ProtocolSchema): Integer | null {
  const candidate = valueAt(end, schema, [1, 1]);
  return pyIsInt(candidate) && pyTruthy(candidate) ? candidate : null;
}

// ---- Frames in their order. ----

/** The key of a frame's connection and direction. */
export function frameKey(frame: FrameEvent): string {
  return streamKey(frame.src, frame.dst, frame.sport, frame.dport);
}

export function observedRelation(frame: FrameEvent, start: FrameEvent, serverKey: string): ObservedRelation {
  if (frameKey(frame) === serverKey) {
    return frame.offset < start.offset ? 'before-battle' : 'after-battle-start';
  }
  if (frame.interfaceId !== start.interfaceId) return 'unknown';
  return frame.arrivalTicks < start.arrivalTicks ? 'before-battle' : 'after-battle-start';
}

/**
 * Sorts the frames of one direction by their offset in the stream. A later connection on the same addresses and ports
 * begins at offset 0 again: its frames follow after all frames of the earlier one. Which connection was earlier is told
 * by the packets, since the clock may have been changed in between.
 */
export function streamOrder(frames: readonly FrameEvent[]): FrameEvent[] {
  const lastPacket = ({ packetIndexes }: FrameEvent) => packetIndexes.at(-1)!;
  const arrived = frames.toSorted(
    (left, right) => lastPacket(left) - lastPacket(right) || left.offset - right.offset,
  );
  /** Each run has the frames of one connection, by offset. Frames that overlap belong to different connections. */
  const runs: FrameEvent[][] = [[]];
  for (const frame of arrived) {
    const run = runs.at(-1)!;
    const place = firstPast(run, ({ offset }) => offset >= frame.offset);
    const before = run[place - 1];
    const after = run[place];
    const overlaps =
      (after !== undefined && after.offset < frame.offset + frame.frameLen) ||
      (before !== undefined && before.offset + before.frameLen > frame.offset);
    if (overlaps) runs.push([frame]);
    else run.splice(place, 0, frame);
  }
  return runs.flat();
}

// ---- The collecting player's side. ----

export function sideField<Member extends keyof SideRecord>(
  side: SideRecord | RawRecord | null,
  member: Member,
): SideRecord[Member] | null {
  return side === null || 'raw' in side ? null : side[member];
}

export function sideUid(side: SideRecord | RawRecord | null): Decoded {
  return sideField(side, 'profile')?.uid ?? null;
}

/**
 * The side whose uid is known to be the collecting player's. Null if that is true of both sides or of neither, or if a
 * side has no uid (the game then writes 0).
 */
export function knownSelfSide(
  sideA: SideRecord | RawRecord,
  sideB: SideRecord | RawRecord,
  known: Iterable<string> | null,
): SideRecord | RawRecord | null {
  const uids = new Set(known);
  const [uidA, uidB] = [sideUid(sideA), sideUid(sideB)];
  if (!pyIsInt(uidA) || !pyIsInt(uidB) || uidA <= 0 || uidB <= 0) return null;
  const [knowsA, knowsB] = [uids.has(String(uidA)), uids.has(String(uidB))];
  if (knowsA === knowsB) return null;
  return knowsA ? sideA : sideB;
}
