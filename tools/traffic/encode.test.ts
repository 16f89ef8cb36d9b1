import { DecodeError, decodeSchemaPacket, type ProtocolSchema } from '@orvane/capture';
import { expect, test } from 'vitest';
import { protocolOf } from '../gamedata/protocol.ts';
import { createProtocol, type Value } from './encode.ts';
import { playScenario } from './scenarios.ts';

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

/** How many bytes of a packet the application reads by this protocol; null when it cannot read the packet. */
function lengthOf(protocol: ProtocolSchema, packetId: number, packet: Uint8Array): number | null {
  try {
    return decodeSchemaPacket(packet, protocol.packet_ids[packetId]!.class, protocol)[1];
  } catch (error) {
    if (error instanceof DecodeError) return null;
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
