// Serialises packets by the positions of their fields, as the game's client and server do.
import { readFileSync } from 'node:fs';
import type { ProtocolSchema } from '@orvane/capture';
import { GENERATIONS, PROTOCOL_DIR } from '../gamedata/protocol.ts';

/**
 * A value to serialise. A class is a list of its fields in order, or a record from position to field; fields left
 * out are zero, false, empty or none. An enum is given by its member's name or by its number.
 */
export type Value =
  | number
  | bigint
  | string
  | boolean
  | null
  | undefined
  | Uint8Array
  | readonly Value[]
  | { readonly [position: number]: Value };

/**
 * Appends one value to the buffer. A field left out arrives as undefined, which each encoder must
 * turn into its own zero, empty or none.
 */
type Encode = (out: Output, value: Value) => void;

export interface Protocol {
  /** The body of a packet. */
  encode(packetId: number, fields: Value): Uint8Array;
}

const loaded = new Map<number, Protocol>();

/** The protocol that was in force at the time `ms`, or the given generation, counted from 1. */
export function protocolAt(ms: number, generation = generationAt(ms)): Protocol {
  return loaded.getOrInsertComputed(generation, () => {
    const file = new URL(`../../${PROTOCOL_DIR}/${GENERATIONS[generation - 1]!.file}`, import.meta.url);
    return createProtocol(JSON.parse(readFileSync(file, 'utf8')));
  });
}

/**
 * Needs GENERATIONS in rising order of `fromMs`, because the last entry that matches wins; a null
 * start matches any time. With starts null, 100 and 200, the time 150 gives index 1 and so
 * generation 2. Without a match, -1 becomes 0.
 */
export function generationAt(ms: number): number {
  return GENERATIONS.findLastIndex(({ fromMs }) => fromMs === null || fromMs <= ms) + 1;
}

export function createProtocol(schema: ProtocolSchema): Protocol {
  const classes = new Map<string, Encode[]>();
  const out = new Output();

  // The list enters the map after its last field is resolved, so classes must not contain one
  // another in a circle, or this and encoderOf would call each other without end.
  const classFields = (name: string): Encode[] =>
    classes.getOrInsertComputed(name, () => {
      const declared = schema.classes[name];
      if (declared === undefined) throw new Error(`no type ${name} in ${schema.schema_version}`);
      return declared.order.map(([field]) => encoderOf(declared.fields[field]!));
    });

  const encoderOf = (type: string): Encode => {
    // Primitives must come first: the array pattern below also matches `byte[]` and would write
    // its length without the sign bit.
    const primitive = PRIMITIVES[type];
    if (primitive !== undefined) return primitive;
    const members = schema.enums[type.slice(type.lastIndexOf('.') + 1)];
    if (members !== undefined) return enumEncoder(type, members);
    const list = /^(?:List|HashSet)<(.*)>$/.exec(type) ?? /^(.*)\[\]$/.exec(type);
    if (list !== null) return listEncoder(encoderOf(list[1]!));
    // Entries are given as pairs in a list, such as `[[1, 'a'], [2, 'b']]`, not as a Map. A pair
    // gets no presence byte, unlike a class.
    const pair = /^Dictionary<(\w+), (.*)>$/.exec(type);
    if (pair !== null) {
      const keyAndValue = [encoderOf(pair[1]!), encoderOf(pair[2]!)];
      return listEncoder((target, entry) => encodeFields(target, keyAndValue, entry));
    }
    const fields = classFields(type);
    // A nested class starts with a byte that is 1 if a value follows and 0 if not. The packet
    // itself has none, because encode calls encodeFields directly.
    return (target, value = null) => {
      target.byte(value === null ? 0 : 1);
      if (value !== null) encodeFields(target, fields, value);
    };
  };

  return {
    encode(packetId, fields) {
      const packet = schema.packet_ids[packetId];
      if (packet === undefined) throw new Error(`no packet ${packetId} in ${schema.schema_version}`);
      out.length = 0;
      encodeFields(out, classFields(packet.class), fields);
      // A copy, because the next packet overwrites the shared buffer from its start.
      return out.bytes.slice(0, out.length);
    },
  };
}

/**
 * The encoders set the number of fields, not the value: `{ 0: 5, 2: 7 }` with three encoders
 * passes undefined to the second, and positions beyond the last encoder are ignored.
 */
function encodeFields(out: Output, encoders: Encode[], value: Value): void {
  const fields = value as { readonly [position: number]: Value };
  for (let position = 0; position < encoders.length; position += 1)
    encoders[position]!(out, fields[position]);
}

function enumEncoder(type: string, members: Record<string, string>): Encode {
  // The schema maps numbers to names, so it is turned round: from `{ '3': 'Boss' }`, the name Boss
  // gives 3. A number passes without a check against the members; an unknown name or null throws.
  const values = new Map(Object.entries(members).map(([value, name]) => [name, Number(value)]));
  return (out, value = 0) => {
    const number = typeof value === 'string' ? values.get(value) : value;
    if (typeof number !== 'number') throw new Error(`no member ${String(value)} in ${type}`);
    out.int(number);
  };
}

function listEncoder(element: Encode): Encode {
  return (out, value) => {
    const items = (value ?? []) as readonly Value[];
    out.varint(items.length);
    for (const item of items) element(out, item);
  };
}

const PRIMITIVES: Record<string, Encode> = {
  bool: (out, value) => out.byte(value === true ? 1 : 0),
  sbyte: (out, value = 0) => out.byte((value as number) & 0xff),
  byte: (out, value = 0) => out.byte(value as number),
  short: (out, value = 0) => out.int(value as number),
  ushort: (out, value = 0) => out.varint(value as number),
  int: (out, value = 0) => out.int(value as number),
  long: (out, value = 0n) => out.long(value as bigint),
  float: (out, value = 0) => out.float(value as number),
  double: (out, value = 0) => out.double(value as number),
  string: (out, value = null) => out.text(value as string | null),
  DateTime: (out, value = 0n) => out.rawLong(value as bigint),
  TimeSpan: (out, value = 0n) => out.rawLong(value as bigint),
  'byte[]': (out, value) => {
    const bytes = (value ?? new Uint8Array()) as Uint8Array;
    out.int(bytes.length);
    out.append(bytes);
  },
};

/** A buffer that grows, with the game's forms of numbers and texts. */
export class Output {
  bytes = new Uint8Array(65_536);
  length = 0;
  /**
   * Must view the same memory as `bytes`, so #reserve replaces both together.
   */
  #view = new DataView(this.bytes.buffer);

  /** Makes room for `count` more bytes. */
  #reserve(count: number): void {
    if (this.length + count <= this.bytes.length) return;
    const grown = new Uint8Array(Math.max(this.bytes.length * 2, this.length + count));
    grown.set(this.bytes);
    this.bytes = grown;
    this.#view = new DataView(grown.buffer);
  }

  byte(value: number): void {
    this.#reserve(1);
    this.bytes[this.length++] = value;
  }

  append(bytes: Uint8Array): void {
    this.#reserve(bytes.length);
    this.bytes.set(bytes, this.length);
    this.length += bytes.length;
  }

  /** An unsigned 32-bit number, 7 bits a byte, the lowest first. */
  varint(value: number): void {
    this.#reserve(5);
    // 300 is written as 172 and 2: its low 7 bits are 44, plus 128 to say that more follows, and 2
    // remains.
    while (value > 0x7f) {
      this.bytes[this.length++] = (value & 0x7f) | 0x80;
      value >>>= 7;
    }
    this.bytes[this.length++] = value;
  }

  /** A signed 32-bit number, its sign in the lowest bit. */
  int(value: number): void {
    if (!Number.isInteger(value)) throw new Error(`${value} is no int`);
    // -1 becomes 1, 1 becomes 2 and -2 becomes 3, so small numbers of either sign stay short.
    // Without `>>> 0`, a large one such as 2,147,483,647 would turn negative and end the loop in
    // varint after one byte.
    this.varint(((value << 1) ^ (value >> 31)) >>> 0);
  }

  /** A signed 64-bit number, its sign in the lowest bit. */
  long(value: bigint): void {
    let rest = BigInt.asUintN(64, (value << 1n) ^ (value >> 63n));
    while (rest > 0x7fn) {
      this.byte(Number(rest & 0x7fn) | 0x80);
      rest >>= 7n;
    }
    this.byte(Number(rest));
  }

  rawLong(value: bigint): void {
    this.#reserve(8);
    this.#view.setBigInt64(this.length, value, true);
    this.length += 8;
  }

  float(value: number): void {
    this.#reserve(4);
    this.#view.setFloat32(this.length, value, true);
    this.length += 4;
  }

  double(value: number): void {
    this.#reserve(8);
    this.#view.setFloat64(this.length, value, true);
    this.length += 8;
  }

  text(value: string | null): void {
    // The length counts UTF-8 bytes, not characters. Null is marked by -1 and adds no bytes, while
    // an empty text has length 0.
    const bytes = new TextEncoder().encode(value ?? '');
    this.int(value === null ? -1 : bytes.length);
    this.append(bytes);
  }

  uint32(value: number): void {
    this.#reserve(4);
    this.#view.setUint32(this.length, value, true);
    this.length += 4;
  }
}
