/*
 * Compares two ways to read the events of turn packets. `written` runs `BattleEvents`, which
 * writes the text straight from the bytes, and `decoded` builds records with the decoder as the
 * reference. `outcome` turns either run into a plain value, so that errors and counts of
 * non-finite floats are compared along with the text. The inputs are the turns of a simulated
 * evening, damaged copies of them, and packets encoded for a small schema that is built step by
 * step before the protocol is made from it.
 */
import { errorMessage } from '@orvane/base';
import {
  at,
  collectCaptureFrames,
  type Decoded,
  type FrameEvent,
  orderedValues,
  PID_BATTLE_NEXT_TURN_NOT,
  type ProtocolSchema,
  xorTransform,
} from '@orvane/capture';
import { expect, test } from 'vitest';
import { Rng } from '../../../../src/main/fixture/rng.ts';
import { captureBytes } from '../../../../tools/traffic/capture.ts';
import { createProtocol, type Value } from '../../../../tools/traffic/encode.ts';
import { playEvening } from '../../../../tools/traffic/evening.ts';
import { dumpsJson } from '../stored-json.ts';
import { schema as shipped } from '../test-frames.ts';
import type { BattleEventRecord } from '../types.ts';
import { BattleEvents } from './battle-events.ts';
import { decodeKnownFrame, normalizeEvent } from './readers.ts';

const { frames } = collectCaptureFrames(captureBytes(playEvening({ seed: 5 })));
const turns = frames.filter((frame) => frame.packetId === PID_BATTLE_NEXT_TURN_NOT);

/**
 * Everything but the body comes from the first turn, so all packets made here share its sequence
 * number. The body goes through `xorTransform` so that unpacking the frame gives `packet` back.
 */
const withPacket = (packet: Uint8Array): FrameEvent => ({
  ...turns[0]!,
  compressed: false,
  body: xorTransform(packet),
});

/** The result of reading a packet: the text of its events and the number of non-finite floats, or the error. */
function outcome(read: (counter: { nonFiniteFloats: number }) => BattleEventRecord[]) {
  const counter = { nonFiniteFloats: 0 };
  try {
    // The order matters: `read` raises the count while the text is made, and the spread copies it
    // afterwards. Spread first, it would be 0 each time.
    return { text: dumpsJson(read(counter)), ...counter };
  } catch (error) {
    return { fault: errorMessage(error), ...counter };
  }
}

function written(frame: FrameEvent, schema: ProtocolSchema) {
  return outcome((counter) => {
    const events = new BattleEvents(schema);
    events.read(frame, counter);
    return events.finish();
  });
}

/**
 * Does what `decodeTurn` does, but here the counter is passed in each case and the packet is
 * decoded at once. Absent events are dropped, as `writeTurn` skips them.
 */
function decoded(frame: FrameEvent, schema: ProtocolSchema) {
  return outcome((counter) => {
    const [packet] = decodeKnownFrame(frame, schema, counter);
    const events = at(orderedValues(packet, schema), 0) as Decoded[];
    return events
      .filter((event) => event !== null)
      .map((event) => normalizeEvent(event, frame.sequence, schema));
  });
}

/**
 * Looks at the descriptor because reading `payload` would run the getter and decode the packet. A
 * plain property has no `get`.
 */
function isBuiltWhenRead(record: BattleEventRecord): boolean {
  return Object.getOwnPropertyDescriptor(record, 'payload')?.get !== undefined;
}

test("the text of a battle's events equals that of their records, whose payloads are decoded when they are read", () => {
  const events = new BattleEvents(shipped);
  for (const frame of turns) events.read(frame, { nonFiniteFloats: 0 });
  const records = events.finish();
  expect(records.length).toBeGreaterThan(10);
  for (const record of records) {
    expect(isBuiltWhenRead(record)).toBe(true);
    // The getter decodes the whole packet on its first use and keeps the records, so a second read
    // must give the identical object, not an equal one.
    expect(record.payload).toBe(record.payload);
  }
  // The text of `records` is remembered. That of a copy is written from the records.
  expect(dumpsJson(records)).toBe(dumpsJson([...records]));
});

test('sound and damaged packets are read exactly as the decoder reads them', () => {
  const random = new Rng(1);
  const faults = new Set<string>();
  for (let round = 0; round < 400; round++) {
    const frame = random.pick(turns);
    // In about one round of ten the end is -1, which cuts off the last byte. With `undefined` the
    // whole packet stays.
    const packet = decodeKnownFrame(frame, shipped)[1]!.slice(0, random.chance(0.1) ? -1 : undefined);
    for (let flips = random.int(0, 3); flips > 0; flips--)
      packet[random.int(0, packet.length - 1)] = random.int(0, 255);
    const expected = decoded(withPacket(packet), shipped);
    expect(written(withPacket(packet), shipped)).toEqual(expected);
    // Numbers in messages become "n", so errors that differ only in a byte count are one entry of
    // the set.
    faults.add('fault' in expected ? expected.fault.replace(/\d+/g, 'n') : 'none');
  }
  // Shows that the rounds reached both sound packets and ones that end too early. Otherwise the
  // comparison could pass without having met either.
  expect([...faults]).toEqual(expect.arrayContaining(['none', expect.stringContaining('Need n bytes')]));
});

/** The field types that are written directly, and those that are left to the decoder. */
const COMMON = [
  'bool',
  'byte',
  'short',
  'ushort',
  'int',
  'long',
  'float',
  'double',
  'string',
  'int[]',
  'Kind',
  'Rare',
  'Payload',
  'Payload[]',
  'HashSet<Payload>',
] as const;
const RARE = ['sbyte', 'DateTime', 'byte[]', 'List<long>', 'Dictionary<int, string>', 'List<Kind>'] as const;
/**
 * How many payloads can be nested in one another here. Each level has a class of its own, because the encoder of tests
 * cannot write a class that holds itself.
 */
const NESTING = 15;

/**
 * A type with "Kind" in its name is marked as an enum even inside a list: the last of `RARE`
 * becomes ['field5', 'enum'].
 */
function classOf(types: readonly string[]): ProtocolSchema['classes'][string] {
  return {
    fields: Object.fromEntries(types.map((type, index) => [`field${index}`, type])),
    order: types.map((type, index) => [`field${index}`, type.includes('Kind') ? 'enum' : 'value']),
  };
}

/**
 * `Turn` and `Event` have the form that `eventLayout` asks for: a single list, then a long, an
 * enum and slots that are classes. Any other form would send each packet to the decoder.
 */
const schema: ProtocolSchema = {
  packet_ids: { 608: { class: 'Turn', name: 'TURN' } },
  enums: { Kind: { 0: 'None', 7: 'Sévère' } },
  classes: {
    Turn: classOf(['List<Event>']),
    Event: classOf(['long', 'Kind', 'Payload0', 'Payload0']),
    Rare: classOf(RARE),
  },
};
// Each level refers to the next: in `Payload0`, 'HashSet<Payload>' becomes 'HashSet<Payload1>'.
// The last level drops these three types, which ends the chain. They stand at the end of `COMMON`,
// so no other field changes its position.
for (let level = 0; level <= NESTING; level++) {
  const types = COMMON.filter((type) => level < NESTING || !type.includes('Payload'));
  schema.classes[`Payload${level}`] = classOf(
    types.map((type) => type.replace('Payload', `Payload${level + 1}`)),
  );
}
const protocol = createProtocol(schema);

/**
 * Lets a test name only the fields it needs: `payload({ int: 1 })` gives 1 at key 4 and undefined
 * at the other keys.
 */
function byPosition<Type extends string>(
  types: readonly Type[],
  fields: Partial<Record<Type, Value>>,
): Value {
  return Object.fromEntries(types.map((type, index) => [index, fields[type]]));
}
const payload = (fields: Partial<Record<(typeof COMMON)[number], Value>>) => byPosition(COMMON, fields);
const rare = (fields: Partial<Record<(typeof RARE)[number], Value>>) =>
  payload({ Rare: byPosition(RARE, fields) });
/**
 * `nested(10)` makes eleven objects, `Payload0` to `Payload10`. `nested(14)` reaches `Payload14`,
 * still within the classes above.
 */
const nested = (times: number): Value => payload(times === 0 ? {} : { Payload: nested(times - 1) });
const event = (...payloads: Value[]): Value => [-5n, 7, ...payloads];

// The second column tells which road a packet must take. In 'an unnamed type', 3 is missing from
// `Kind`, so the type's name is null, and the empty first slot makes `payload_slot` 1.
test.each<[string, 'written' | 'decoded', Value[]]>([
  ['no payload', 'written', [event()]],
  ['an absent event', 'written', [null, event(payload({}))]],
  ['an unnamed type', 'written', [[1n, 3, null, payload({ Kind: -3 })]]],
  ['two payloads', 'written', [event(payload({ int: 1 }), payload({ int: 2 })), event()]],
  ['small integers', 'written', [event(payload({ bool: true, byte: 255, short: -32768, ushort: 65535 }))]],
  ['large integers', 'written', [event(payload({ int: -2147483648, long: 2n ** 62n }))]],
  ['floats', 'written', [event(payload({ float: 0.1, double: -0 })), event(payload({ double: 1.5e-7 }))]],
  ['texts', 'written', [event(payload({ string: 'é"\\\n\u{1f600}' })), event(payload({ string: '' }))]],
  [
    'lists',
    'written',
    [event(payload({ 'int[]': [1, -20, 300], 'Payload[]': [null, payload({ Kind: 7 })] }))],
  ],
  ['objects in objects', 'written', [event(nested(10))]],
  ['objects in too many objects', 'decoded', [event(nested(14))]],
  ['floats that are no numbers', 'decoded', [event(payload({ float: Number.NaN, double: -Infinity }))]],
  ['rare types', 'decoded', [event(rare({ sbyte: -1, 'byte[]': new Uint8Array(3), 'List<Kind>': [0, 9] }))]],
])('%s: an event is %s', (_, road, values) => {
  const frame = withPacket(protocol.encode(PID_BATTLE_NEXT_TURN_NOT, [values]));
  const expected = decoded(frame, schema);
  // Without this check, a packet that fails with the same error on both roads would pass as equal.
  expect(expected).toHaveProperty('text');
  expect(written(frame, schema)).toEqual(expected);

  const events = new BattleEvents(schema);
  events.read(frame, { nonFiniteFloats: 0 });
  // One record is enough: a packet is either written as a whole or left to the decoder as a whole,
  // and only records from `writeTurn` have a getter.
  const isLazy = isBuiltWhenRead(events.finish()[0]!);
  expect(isLazy ? 'written' : 'decoded').toBe(road);
});
