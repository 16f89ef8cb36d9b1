import { expect, test } from 'vitest';
import { Rng } from '../../../src/main/fixture/rng.ts';
import { decodeSchemaPacket } from './packet-decoder.ts';
import { DecodeError, type FieldKind, type ProtocolSchema } from './types.ts';
import { Reader } from './wire-reader.ts';

/** A protocol whose class "Root" has one field of the given type. */
function schemaOf(type: string, kind: FieldKind = 'value'): ProtocolSchema {
  return {
    classes: {
      Root: { fields: { a: type }, order: [['a', kind]] },
      Pair: {
        fields: { x: 'byte', y: ' Root ' },
        order: [
          ['x', 'value'],
          ['y', 'value'],
        ],
      },
      Empty: { fields: {}, order: [] },
    },
    enums: { Team: { 0: 'Ateam', 1: 'Bteam', '-1': 'None' } },
    packet_ids: {},
  };
}

function decode(type: string, hex: string, kind?: FieldKind): unknown {
  const [decoded, read] = decodeSchemaPacket(Uint8Array.fromHex(`${hex}ee`), 'Root', schemaOf(type, kind));
  expect(read).toBe(hex.length / 2);
  return decoded.a;
}

const A = { value: 0, name: 'Ateam' };
const B = { value: 1, name: 'Bteam' };

test.each<[string, string, unknown]>([
  ['bool', '02', true],
  ['sbyte', 'ff', -1],
  ['byte', 'ff', 255],
  ['short', 'feff03', 32767],
  ['short', '808004', -32768],
  ['ushort', '81800c', 1],
  ['int', 'ffffffff0f', -2147483648],
  ['int', 'feffffff0f', 2147483647],
  ['long', 'ffffffffffffffffff01', -(2n ** 63n)],
  ['long', 'feffffffffffffffff01', 2n ** 63n - 1n],
  ['long', 'feffffffffffff0f', 2n ** 52n - 1n],
  ['float', '0000c03f', 1.5],
  ['double', '000000000000f87f', Number.NaN],
  ['string', '01', null],
  ['string', '00', ''],
  ['string', '10efbbbfc3a9ff4142', '\ufeffé\ufffdAB'],
  ['DateTime', 'feffffffffffffff', -2n],
  ['TimeSpan', '0100000000000080', 1n - 2n ** 63n],
  ['byte[]', '0600ff10', '00ff10'],
  ['int[]', '020304', [-2, 2]],
  [' List< int > ', '0102', [1]],
  ['List<long>', '0102', [1n]],
  ['HashSet<string>', '02010241', [null, 'A']],
  ['List<bool>', '020001', [false, true]],
  ['List<Pair>', '0200010500', [null, { $type: 'Pair', x: 5, y: null }]],
  ['Empty[]', '0101', [{ $type: 'Empty' }]],
  ['Pair', '00', null],
  ['Dictionary<string, Pair>', '010241010500', [['A', { $type: 'Pair', x: 5, y: null }]]],
  ['Dictionary<Team, List<Team>>', '0102020002', [[B, [A, B]]]],
])('%s from %s is %o', (type, hex, value) => {
  expect(decode(type, hex)).toEqual(value);
});

test('an enum field holds its member, under the full or the short name of its type', () => {
  expect(decode('Team', '02', 'enum')).toEqual(B);
  expect(decode('Outer.Team', '01', 'enum')).toEqual({ value: -1, name: 'None' });
  expect(decode('List<Outer.Team>', '020006', 'enum')).toEqual([A, { value: 3, name: null }]);
  expect(decode('Unheard', '02', 'enum')).toEqual({ value: 1, name: null });
});

test.each<[string, string, string, FieldKind?]>([
  ['int', '', 'Need 1 bytes at 0/0'],
  ['int', '8080', 'Need 1 bytes at 2/2'],
  ['int', 'ffffffff1f', 'Overflowing PacketReader varint'],
  ['int', '8080808080', 'Malformed PacketReader varint'],
  ['long', '80808080808080808002', 'Overflowing PacketReader varint'],
  ['long', '80808080808080808080', 'Malformed PacketReader varint'],
  ['double', '00', 'Need 8 bytes at 0/1'],
  ['string', '03', 'Invalid string length -2'],
  ['string', '0841', 'Need 4 bytes at 1/2'],
  ['byte[]', '01', 'Need -1 bytes at 1/1'],
  ['Missing', '01', 'Schema class not found: Missing'],
  ['List<short>', '0101', 'Schema class not found: short'],
  ['string[]', '0101', 'Schema class not found: string'],
  [
    'Dictionary<int, List<Dictionary<int, string>>>',
    '01020101',
    'Schema class not found: Dictionary<int, string>',
  ],
  ['Team[]', '00', 'Unsupported enum collection type: Team[]', 'enum'],
  ['HashSet<Team>', '00', 'Unsupported enum collection type: HashSet<Team>', 'enum'],
  ['List<List<Team>>', '00', 'Unsupported enum collection type: List<List<Team>>', 'enum'],
])('%s from "%s" fails: %s', (type, hex, message, kind) => {
  const read = () => decodeSchemaPacket(Uint8Array.fromHex(hex), 'Root', schemaOf(type, kind));
  expect(read).toThrow(new DecodeError(message));
});

test('a class is looked up among those of the schema alone', () => {
  expect(() => decodeSchemaPacket(new Uint8Array(1), 'toString', schemaOf('int'))).toThrow(
    'Schema class not found: toString',
  );
});

test('a full 64-bit varint is read whole', () => {
  expect(new Reader(Uint8Array.fromHex('80808080808080808001')).varuint()).toBe(2n ** 63n);
});

test('non-finite floats are named and counted only on demand, and only for a whole packet', () => {
  const schema = schemaOf('float');
  schema.classes.Root!.order.push(['b', 'value'], ['c', 'value']);
  Object.assign(schema.classes.Root!.fields, { b: 'float', c: 'float' });
  const whole = Uint8Array.fromHex('0000c07f0000807f000080ff');
  const cut = whole.subarray(0, 8);
  const counter = { nonFiniteFloats: 2 };
  expect(() => decodeSchemaPacket(cut, 'Root', schema, counter)).toThrow(DecodeError);
  expect(counter.nonFiniteFloats).toBe(2);
  const [plain] = decodeSchemaPacket(whole, 'Root', schema);
  expect(Object.values(plain)).toEqual(['Root', Number.NaN, Infinity, -Infinity]);
  const [named] = decodeSchemaPacket(whole, 'Root', schema, counter);
  expect(Object.values(named)).toEqual(['Root', 'NaN', 'Infinity', '-Infinity']);
  expect(counter.nonFiniteFloats).toBe(5);
});

test('a body that nests without end is refused', () => {
  const endless = new Uint8Array(2_000_000).fill(1);
  expect(() => decodeSchemaPacket(endless, 'Root', schemaOf('Root'))).toThrow(DecodeError);
  expect(() => decodeSchemaPacket(endless, 'Root', schemaOf('List<Root>'))).toThrow(DecodeError);
});

test('random bodies only ever give a packet or a decode error', () => {
  const random = new Rng(5);
  const types = ['List<Pair>', 'Dictionary<string, List<long>>', 'Pair', 'byte[]', 'List<string>', 'double'];
  const schemas = types.map((type) => schemaOf(type));
  for (let round = 0; round < 20_000; round++) {
    const body = Uint8Array.from({ length: round % 40 }, () => random.int(0, random.chance(0.5) ? 3 : 255));
    try {
      const [, read] = decodeSchemaPacket(body, 'Root', schemas[round % types.length]!);
      expect(read).toBeLessThanOrEqual(body.length);
    } catch (error) {
      if (!(error instanceof DecodeError)) throw error;
    }
  }
});
