// Decodes packet bodies by the protocol schema. Each class is compiled once into the list of its field readers.

import { toHex } from './bytes.ts';
import {
  enumValues,
  isEnumType,
  isSerializableEnumForm,
  splitDictionary,
  splitGeneric,
} from './type-text.ts';
import {
  type Decoded,
  type DecodedObject,
  DecodeError,
  type EnumValue,
  type FieldKind,
  type NonFiniteCounter,
  type ProtocolSchema,
} from './types.ts';
import { Reader } from './wire-reader.ts';

/** What one decode carries along besides its reader. */
interface Pass {
  /** Given when non-finite floats are to become their names. */
  nonFinite: NonFiniteCounter | null;
  depth: number;
}

type Read<T extends Decoded = Decoded> = (reader: Reader, pass: Pass) => T;

/** A class that holds itself would let a hostile body nest until the stack ends. */
const MAX_NESTING = 100;

const PRIMITIVES: ReadonlyMap<string, Read> = new Map<string, Read>([
  ['bool', (reader) => reader.boolean()],
  ['sbyte', (reader) => (reader.byte() << 24) >> 24],
  ['byte', (reader) => reader.byte()],
  ['short', (reader) => reader.short()],
  ['ushort', (reader) => reader.ushort()],
  ['int', (reader) => reader.int32()],
  ['long', (reader) => reader.int64()],
  ['float', (reader, pass) => markNonFinite(reader.float32(), pass)],
  ['double', (reader, pass) => markNonFinite(reader.float64(), pass)],
  ['string', (reader) => reader.string()],
  ['DateTime', (reader) => reader.rawLong()],
  ['TimeSpan', (reader) => reader.rawLong()],
  ['byte[]', readHex],
  ['int[]', listOf((reader) => reader.int32())],
]);

/** The element types that lists hold bare; all others are objects with a presence byte. */
const BARE_ELEMENTS: ReadonlySet<string> = new Set(['bool', 'int', 'long', 'string']);

const COMPILED = new WeakMap<ProtocolSchema, Map<string, Read<DecodedObject>>>();

/**
 * Decodes an object of the named class from the start of a body: the object and the number of bytes read.
 * With a counter, non-finite floats become their names and are counted.
 */
export function decodeSchemaPacket(
  data: Uint8Array,
  className: string,
  schema: ProtocolSchema,
  sanitise: NonFiniteCounter | null = null,
): [DecodedObject, number] {
  const reader = new Reader(data);
  const pass: Pass = { nonFinite: sanitise && { nonFiniteFloats: 0 }, depth: 0 };
  const decoded = classReader(schema, className)(reader, pass);
  if (sanitise && pass.nonFinite) sanitise.nonFiniteFloats += pass.nonFinite.nonFiniteFloats;
  return [decoded, reader.position];
}

function classReader(schema: ProtocolSchema, name: string): Read<DecodedObject> {
  return COMPILED.getOrInsertComputed(schema, () => new Map()).getOrInsertComputed(name, () =>
    compileClass(schema, name),
  );
}

function compileClass(schema: ProtocolSchema, name: string): Read<DecodedObject> {
  if (!Object.hasOwn(schema.classes, name)) throw new DecodeError(`Schema class not found: ${name}`);
  const { fields, order } = schema.classes[name]!;
  const names = order.map(([field]) => field);
  const reads = order.map(([field, kind]) => valueReader(schema, fields[field]!.trim(), kind));
  return (reader, pass) => {
    const record: DecodedObject = { $type: name };
    for (let index = 0; index < reads.length; index++) record[names[index]!] = reads[index]!(reader, pass);
    return record;
  };
}

function valueReader(schema: ProtocolSchema, type: string, kind: FieldKind): Read {
  if (kind === 'enum') return enumReader(schema, type);
  const primitive = PRIMITIVES.get(type);
  if (primitive) return primitive;
  const dictionary = splitDictionary(type);
  if (dictionary) {
    const [key, value] = dictionary.map((part) =>
      valueReader(schema, part, isEnumType(schema, part) ? 'enum' : 'value'),
    );
    return listOf((reader, pass) => [key!(reader, pass), value!(reader, pass)]);
  }
  if (type.endsWith('[]')) return listOf(nestedReader(schema, type.slice(0, -2)));
  const element = splitGeneric(type)?.[1];
  if (element === undefined) return nestedReader(schema, type);
  return listOf(BARE_ELEMENTS.has(element) ? PRIMITIVES.get(element)! : nestedReader(schema, element));
}

function enumReader(schema: ProtocolSchema, type: string): Read {
  if (!isSerializableEnumForm(type))
    return () => {
      throw new DecodeError(`Unsupported enum collection type: ${type}`);
    };
  const element = splitGeneric(type)?.[1];
  const names = enumValues(schema, element ?? type);
  const read = (reader: Reader): EnumValue => {
    const value = reader.int32();
    return { value, name: names[value] ?? null };
  };
  return element === undefined ? read : listOf(read);
}

/** Reads an object behind its presence byte. The class is looked up only when one is there. */
function nestedReader(schema: ProtocolSchema, name: string): Read {
  let read: Read | null = null;
  return (reader, pass) => {
    if (!reader.boolean()) return null;
    read ??= classReader(schema, name);
    if (++pass.depth > MAX_NESTING) throw new DecodeError(`Objects nested deeper than ${MAX_NESTING}`);
    const record = read(reader, pass);
    pass.depth--;
    return record;
  };
}

function listOf(read: Read): Read<Decoded[]> {
  return (reader, pass) => {
    const items: Decoded[] = [];
    for (let left = reader.ushort(); left > 0; left--) items.push(read(reader, pass));
    return items;
  };
}

function readHex(reader: Reader): string {
  const length = reader.int32();
  const start = reader.skip(length);
  return toHex(reader.bytes.subarray(start, start + length));
}

function markNonFinite(value: number, { nonFinite }: Pass): number | string {
  const marker = nonFinite && nonFiniteMarker(value);
  if (!marker) return value;
  nonFinite.nonFiniteFloats++;
  return marker;
}

/** The name of a float that no JSON document can hold, or null for a finite one. */
export function nonFiniteMarker(value: number): 'NaN' | 'Infinity' | '-Infinity' | null {
  if (Number.isFinite(value)) return null;
  if (Number.isNaN(value)) return 'NaN';
  return value > 0 ? 'Infinity' : '-Infinity';
}
