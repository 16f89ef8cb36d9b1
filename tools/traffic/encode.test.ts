import type { ProtocolSchema } from '@orvane/capture';
import { expect, test } from 'vitest';
import { protocolOf } from '../gamedata/protocol.ts';
import { createProtocol, type Value } from './encode.ts';
import { playScenario } from './index.ts';

/** Gives a protocol with one packet, 1, that has one field. */
const single = (type: string): ProtocolSchema => ({
  schema_version: 'test',
  classes: {
    Packet: { fields: { a: type }, order: [['a', 'value']] },
    Pair: {
      fields: { a: 'int', b: 'Color' },
      order: [
        ['a', 'value'],
        ['b', 'enum'],
      ],
    },
  },
  enums: { Color: { 0: 'Red', 1: 'Green' } },
  packet_ids: { 1: { class: 'Packet', name: 'PACKET' } },
});

test.each<[type: string, value: Value, hex: string]>([
  ['bool', true, '01'],
  ['sbyte', -2, 'fe'],
  ['short', 32767, 'feff03'],
  ['ushort', 300, 'ac02'],
  ['int', -1, '01'],
  ['int', 2147483647, 'feffffff0f'],
  ['int', -2147483648, 'ffffffff0f'],
  ['long', -(2n ** 63n), 'ffffffffffffffffff01'],
  ['long', 2n ** 32n, '8080808020'],
  ['float', 1, '0000803f'],
  ['double', -2, '00000000000000c0'],
  ['string', null, '01'],
  ['string', 'né', '066ec3a9'],
  ['DateTime', 258n, '0201000000000000'],
  ['byte[]', Uint8Array.of(7, 8), '040708'],
  ['int[]', [1, -1], '020201'],
  ['List<long>', [1n], '0102'],
  ['Color', 'Green', '02'],
  ['List<Color>', ['Green', 'Red'], '020200'],
  ['Pair', null, '00'],
  ['Pair', { 1: 'Green' }, '010002'],
  ['Pair[]', [[3, 0], null], '0201060000'],
  ['Dictionary<Color, long>', [['Green', 5n]], '01020a'],
])('serialises %s %s', (type, value, hex) => {
  const packet = createProtocol(single(type)).encode(1, [value]);
  expect(Buffer.from(packet).toString('hex')).toBe(hex);
});

/** Walks over a packet as its schema says and gives the bytes it takes, or null when they run out or make no sense. */
function lengthOf(protocol: ProtocolSchema, packetId: number, bytes: Uint8Array): number | null {
  let at = 0;
  const skip = (count: number) => {
    at += Math.max(0, count);
    if (at > bytes.length) throw new RangeError('past the end');
  };
  const byte = () => {
    skip(1);
    return bytes[at - 1]!;
  };
  const varint = () => {
    let value = 0;
    for (let scale = 1; ; scale *= 128) {
      const next = byte();
      value += (next % 128) * scale;
      if (next < 128) return value;
    }
  };
  const signed = () => {
    const value = varint();
    return value % 2 === 0 ? value / 2 : -(value + 1) / 2;
  };
  const fixed: Record<string, number> = {
    bool: 1,
    byte: 1,
    sbyte: 1,
    float: 4,
    double: 8,
    DateTime: 8,
    TimeSpan: 8,
  };
  const walk = (type: string): void => {
    const list = /^(?:List|HashSet)<(.*)>$/.exec(type)?.[1] ?? /^(.*)\[\]$/.exec(type)?.[1];
    const pair = /^Dictionary<(\w+), (.*)>$/.exec(type);
    if (type in fixed) skip(fixed[type]!);
    else if (type === 'string' || type === 'byte[]') skip(signed());
    else if (list !== undefined) for (let left = varint(); left > 0; left -= 1) walk(list);
    else if (pair !== null) {
      for (let left = varint(); left > 0; left -= 1) {
        walk(pair[1]!);
        walk(pair[2]!);
      }
    } else if (!Object.hasOwn(protocol.classes, type)) varint();
    else if (byte() !== 0) walkClass(type);
  };
  const walkClass = (name: string) => {
    const { order, fields } = protocol.classes[name]!;
    for (const [field] of order) walk(fields[field]!);
  };
  try {
    walkClass(protocol.packet_ids[packetId]!.class);
    return at;
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}

test.each([
  ['match', 1],
  ['cosmo', 3],
] as const)('%s reads back whole, and only with generation %i of the protocol', (scenario, generation) => {
  const own = protocolOf(generation);
  const others = [1, 2, 3].filter((other) => other !== generation).map(protocolOf);
  // The packets that contain a class that changed between the generations.
  const telling = new Set([601, 604, 607, 612, 1609, 1628, 1673, 1681, 1687]);
  for (const { packetId, packet } of playScenario(scenario, { generation }).frames) {
    expect(lengthOf(own, packetId, packet)).toBe(packet.length);
    if (!telling.has(packetId)) continue;
    for (const other of others)
      expect(lengthOf(other, packetId, packet), `${packetId}`).not.toBe(packet.length);
  }
});
