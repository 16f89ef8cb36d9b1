// Writes decoded objects in their numbered form straight from a packet's bytes, without building them. A battle's events
// hold most of a match document, and nobody but its hash reads them. Each class is compiled once.
import { elementType, enumValues, type FieldKind, type ProtocolSchema, type Reader } from '@orvane/capture';
import { JsonText } from '../json-text.ts';

/** Reads one value and writes its text. `depth` counts the lists and objects around it. */
export type Write = (from: Reader, to: JsonText, depth: number) => void;

/** What this writer leaves to the decoder: rare types, floats that are no numbers, and objects in too many others. */
export class NotWritable extends Error {
  override name = 'NotWritable';
}

/** The numbered form cuts off what lies deeper. */
const MAX_DEPTH = 12;

const NULL = pieceOf((text) => text.value(null));
const TRUE = pieceOf((text) => text.value(true));
const FALSE = pieceOf((text) => text.value(false));
const RECORD_END = Buffer.from('}');

const writeInt: Write = (from, to) => to.int32(from.int32());
const writeFloat = (value: number, to: JsonText) => {
  if (!Number.isFinite(value)) throw new NotWritable('a float that is no number');
  to.number(value);
};

const PRIMITIVES: ReadonlyMap<string, Write> = new Map<string, Write>([
  ['bool', (from, to) => to.piece(from.boolean() ? TRUE : FALSE)],
  ['byte', (from, to) => to.int32(from.byte())],
  ['short', (from, to) => to.int32(from.short())],
  ['ushort', (from, to) => to.int32(from.ushort())],
  ['int', writeInt],
  ['long', (from, to) => to.value(from.int64())],
  ['float', (from, to) => writeFloat(from.float32(), to)],
  ['double', (from, to) => writeFloat(from.float64(), to)],
  ['string', (from, to) => to.value(from.string())],
  ['int[]', listWriter(writeInt)],
  ['List<int>', listWriter(writeInt)],
]);

const COMPILED = new WeakMap<ProtocolSchema, Map<string, Write>>();

/** The writer of an object that is there. Its class is looked up when the first one is met. */
export function objectWriter(schema: ProtocolSchema, name: string): Write {
  let write: Write | null = null;
  return (from, to, depth) => {
    write ??= COMPILED.getOrInsertComputed(schema, () => new Map()).getOrInsertComputed(name, () =>
      classWriter(schema, name),
    );
    write(from, to, depth);
  };
}

function pieceOf(write: (text: JsonText) => void): Uint8Array {
  const text = new JsonText(64);
  write(text);
  return text.written();
}

function classWriter(schema: ProtocolSchema, name: string): Write {
  const { fields, order } = schema.classes[name]!;
  const writes = order.map(([field, kind]) => fieldWriter(schema, fields[field]!.trim(), kind));
  const keys = order.map((_, index) => Buffer.from(`, "f${index}": `));
  const type = Buffer.from(`{"_schema_type": ${JSON.stringify(name)}`);
  return (from, to, depth) => {
    if (depth >= MAX_DEPTH) throw new NotWritable('an object too deep');
    to.piece(type);
    for (let index = 0; index < writes.length; index++) {
      to.piece(keys[index]!);
      writes[index]!(from, to, depth + 1);
    }
    to.piece(RECORD_END);
  };
}

function fieldWriter(schema: ProtocolSchema, type: string, kind: FieldKind): Write {
  if (kind === 'enum') return enumWriter(schema, type);
  const primitive = PRIMITIVES.get(type);
  if (primitive) return primitive;
  const element = elementType(type);
  if (!Object.hasOwn(schema.classes, element)) return notWritable(type);
  const write = nestedWriter(schema, element);
  return type === element ? write : listWriter(write);
}

function notWritable(what: string): Write {
  return () => {
    throw new NotWritable(what);
  };
}

function enumWriter(schema: ProtocolSchema, type: string): Write {
  if (/[>\]]$/.test(type)) return notWritable(type);
  const known = new Map(
    Object.entries(enumValues(schema, type)).map(([value, name]) => [
      Number(value),
      pieceOf((text) => text.value({ value: Number(value), name })),
    ]),
  );
  return (from, to) => {
    const value = from.int32();
    const piece = known.get(value);
    if (piece) to.piece(piece);
    else to.value({ value, name: null });
  };
}

function listWriter(write: Write): Write {
  return (from, to, depth) => {
    if (depth >= MAX_DEPTH) throw new NotWritable('a list too deep');
    const count = from.ushort();
    to.openList();
    for (let left = count; left > 0; left--) {
      write(from, to, depth + 1);
      to.separator();
    }
    to.closeList(count === 0);
  };
}

/** An object behind its presence byte. */
function nestedWriter(schema: ProtocolSchema, name: string): Write {
  const write = objectWriter(schema, name);
  return (from, to, depth) => {
    if (from.boolean()) write(from, to, depth);
    else to.piece(NULL);
  };
}
