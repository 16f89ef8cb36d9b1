// Writes decoded objects in their numbered form (`f0`, `f1` and so on) as JSON text, straight from a packet's bytes.
// Without this, an import takes 1.7 times as long. The text is the same as that of the decoder's result. Rare values
// throw here, and are left to the decoder.
import {
  DecodeError,
  elementType,
  enumValues,
  type FieldKind,
  NUMBERED_DEPTH,
  type ProtocolSchema,
  type Reader,
} from '@orvane/capture';
import { fieldsOf } from '../decoded-values.ts';
import type { JsonText } from '../json-text.ts';

/** Reads a value and writes its text. `depth` counts the lists and objects around it. */
export type Write = (reader: Reader, text: JsonText, depth: number) => void;

const NULL = Buffer.from('null');
const TRUE = Buffer.from('true');
const FALSE = Buffer.from('false');
const RECORD_END = Buffer.from('}');

const writeInt: Write = (reader, text) => text.number(reader.int32());

const PRIMITIVES: ReadonlyMap<string, Write> = new Map<string, Write>([
  ['bool', (reader, text) => text.piece(reader.boolean() ? TRUE : FALSE)],
  ['byte', (reader, text) => text.number(reader.byte())],
  ['short', (reader, text) => text.number(reader.short())],
  ['ushort', (reader, text) => text.number(reader.ushort())],
  ['int', writeInt],
  ['long', (reader, text) => text.value(reader.int64())],
  ['float', (reader, text) => writeFloat(reader.float32(), text)],
  ['double', (reader, text) => writeFloat(reader.float64(), text)],
  ['string', (reader, text) => text.value(reader.string())],
  ['int[]', listWriter(writeInt)],
  ['List<int>', listWriter(writeInt)],
]);

const WRITERS = new WeakMap<ProtocolSchema, Map<string, Write>>();

/**
 * The writer of an object without the byte that tells whether it is there. The class is compiled when the first such
 * object is met, since classes can contain each other.
 */
export function objectWriter(schema: ProtocolSchema, name: string): Write {
  let write: Write | null = null;
  return (reader, text, depth) => {
    write ??= WRITERS.getOrInsertComputed(schema, () => new Map()).getOrInsertComputed(name, () =>
      classWriter(schema, name),
    );
    write(reader, text, depth);
  };
}

function classWriter(schema: ProtocolSchema, name: string): Write {
  const writes = fieldsOf(schema, name).map(({ type, kind }) => fieldWriter(schema, type, kind));
  const start = Buffer.from(`{"_schema_type": ${JSON.stringify(name)}`);
  const keys = writes.map((_, index) => Buffer.from(`, "f${index}": `));
  return (reader, text, depth) => {
    checkDepth(depth);
    text.piece(start);
    for (let index = 0; index < writes.length; index++) {
      text.piece(keys[index]!);
      writes[index]!(reader, text, depth + 1);
    }
    text.piece(RECORD_END);
  };
}

function fieldWriter(schema: ProtocolSchema, type: string, kind: FieldKind): Write {
  if (kind === 'enum') return enumWriter(schema, type);
  const primitive = PRIMITIVES.get(type);
  if (primitive) return primitive;
  const element = elementType(type);
  if (!Object.hasOwn(schema.classes, element)) return refuse(type);
  const write = nestedWriter(objectWriter(schema, element));
  return type === element ? write : listWriter(write);
}

function enumWriter(schema: ProtocolSchema, type: string): Write {
  const isCollection = /[>\]]$/.test(type);
  if (isCollection) return refuse(type);
  const members = new Map(
    Object.entries(enumValues(schema, type)).map(([value, name]) => [
      Number(value),
      Buffer.from(`{"value": ${value}, "name": ${JSON.stringify(name)}}`),
    ]),
  );
  return (reader, text) => {
    const value = reader.int32();
    const member = members.get(value);
    if (member) text.piece(member);
    else text.value({ value, name: null });
  };
}

/** The writer of an object that may be missing: the byte before it tells whether it is there. */
function nestedWriter(write: Write): Write {
  return (reader, text, depth) => {
    if (reader.boolean()) write(reader, text, depth);
    else text.piece(NULL);
  };
}

function listWriter(write: Write): Write {
  return (reader, text, depth) => {
    checkDepth(depth);
    text.openList();
    for (let left = reader.ushort(); left > 0; left--) {
      write(reader, text, depth + 1);
      text.separator();
    }
    text.closeList();
  };
}

function writeFloat(value: number, text: JsonText): void {
  if (!Number.isFinite(value)) throw new DecodeError('a float that is no number');
  text.number(value);
}

/** The numbered form has '<max-depth>' in place of deeper values. These are left to the decoder. */
function checkDepth(depth: number): void {
  if (depth >= NUMBERED_DEPTH) throw new DecodeError('too many objects in one another');
}

function refuse(type: string): Write {
  return () => {
    throw new DecodeError(`no text of ${type}`);
  };
}
