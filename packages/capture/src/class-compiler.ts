// Turns a class of the protocol schema into a JavaScript function that reads its objects. The generated code makes each
// record with all its fields at once, which is several times as fast as adding them one by one.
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
import type { Reader } from './wire-reader.ts';

/** What the decoding of one packet carries along besides its reader. */
export interface Pass {
  /** When given, floats such as NaN are counted here and replaced by their names. */
  nonFinite: NonFiniteCounter | null;
  depth: number;
}

export type Read<T extends Decoded = Decoded> = (reader: Reader, pass: Pass) => T;

/** The code that reads a value of each primitive type. */
const PRIMITIVES: Readonly<Record<string, string>> = {
  bool: 'reader.boolean()',
  sbyte: '(reader.byte() << 24) >> 24',
  byte: 'reader.byte()',
  short: 'reader.short()',
  ushort: 'reader.ushort()',
  int: 'reader.int32()',
  long: 'reader.int64()',
  float: 'finite(reader.float32(), pass)',
  double: 'finite(reader.float64(), pass)',
  string: 'reader.string()',
  DateTime: 'reader.rawLong()',
  TimeSpan: 'reader.rawLong()',
  'byte[]': 'hex(reader)',
};

/**
 * The element types that stand in a list as they are; in an array, only `int` and `byte` do. Apart from enum members,
 * every other element is an object, with a byte before it that says whether it is there.
 */
const BARE_ELEMENTS: ReadonlySet<string> = new Set(['bool', 'int', 'long', 'string']);

/**
 * Collects the code that reads one class, and the values that this code uses. The only texts of the schema in the code
 * are names of classes and fields, always in quotes, so no schema can add code of its own.
 */
class Source {
  readonly #schema: ProtocolSchema;
  readonly #nested: (name: string) => Read;
  readonly #statements: string[] = [];
  readonly #values: Record<string, unknown> = { finite: markNonFinite, hex: readHex };

  constructor(schema: ProtocolSchema, nested: (name: string) => Read) {
    this.#schema = schema;
    this.#nested = nested;
  }

  /** The code that reads a value of this type. */
  value(type: string, kind: FieldKind): string {
    if (kind === 'enum') return this.#enum(type);
    if (Object.hasOwn(PRIMITIVES, type)) return PRIMITIVES[type]!;
    if (type === 'int[]') return this.#list(PRIMITIVES.int!);
    const dictionary = splitDictionary(type);
    if (dictionary !== null) {
      const [key, item] = dictionary.map((part) =>
        this.value(part, isEnumType(this.#schema, part) ? 'enum' : 'value'),
      );
      return this.#list(`[${key}, ${item}]`);
    }
    if (type.endsWith('[]')) return this.#list(this.#object(type.slice(0, -2)));
    const element = splitGeneric(type)?.[1];
    if (element === undefined) return this.#object(type);
    return this.#list(BARE_ELEMENTS.has(element) ? PRIMITIVES[element]! : this.#object(element));
  }

  #enum(type: string): string {
    if (!isSerializableEnumForm(type)) return `${this.#name(refuseEnum(type))}()`;
    const element = splitGeneric(type)?.[1];
    const member = `${this.#name(memberOf(enumValues(this.#schema, element ?? type)))}(reader.int32())`;
    return element === undefined ? member : this.#list(member);
  }

  #object(name: string): string {
    return `(reader.boolean() ? ${this.#name(this.#nested(name))}(reader, pass) : null)`;
  }

  #list(element: string): string {
    const name = `list${this.#statements.length}`;
    this.#statements.push(`const ${name} = (reader, pass) => {
      const count = reader.ushort();
      const items = new Array(reader.room(count));
      for (let index = 0; index < count; index++) items[index] = ${element};
      return items;
    };`);
    return `${name}(reader, pass)`;
  }

  /** Hands a value to the generated code, and gives the name by which the code can use the value. */
  #name(value: unknown): string {
    const name = `value${Object.keys(this.#values).length}`;
    this.#values[name] = value;
    return name;
  }

  /** Compiles the expression into a function that returns its value. */
  compile(expression: string): unknown {
    const code = `${this.#statements.join('\n')}\nreturn (reader, pass) => (${expression});`;
    return new Function(...Object.keys(this.#values), code)(...Object.values(this.#values));
  }
}

/** The function that reads objects of a class. `nested` gives the functions for the objects inside them. */
export function compileClass(
  schema: ProtocolSchema,
  name: string,
  nested: (name: string) => Read,
): Read<DecodedObject> {
  if (!Object.hasOwn(schema.classes, name)) throw new DecodeError(`Schema class not found: ${name}`);
  const { fields, order } = schema.classes[name]!;
  const source = new Source(schema, nested);
  const members = order.map(
    ([field, kind]) => `${JSON.stringify(field)}: ${source.value(fields[field]!.trim(), kind)}`,
  );
  const record = `{ ${[`$type: ${JSON.stringify(name)}`, ...members].join(', ')} }`;
  return source.compile(record) as Read<DecodedObject>;
}

/**
 * Throws only when a value of this type is read, not when the class is compiled. So a dictionary of such values can be
 * read as long as it is empty.
 */
function refuseEnum(type: string): () => never {
  return () => {
    throw new DecodeError(`Unsupported enum collection type: ${type}`);
  };
}

/** All packets share these members, so they are frozen. */
function memberOf(names: Readonly<Record<string, string>>): (value: number) => EnumValue {
  const members = new Map(
    Object.entries(names).map(([value, name]) => [
      Number(value),
      Object.freeze({ value: Number(value), name }),
    ]),
  );
  return (value) => members.get(value) ?? { value, name: null };
}

function readHex(reader: Reader): string {
  const length = reader.int32();
  const start = reader.skip(length);
  return reader.bytes.subarray(start, start + length).toHex();
}

function markNonFinite(value: number, { nonFinite }: Pass): number | string {
  const marker = nonFinite && nonFiniteMarker(value);
  if (!marker) return value;
  nonFinite.nonFiniteFloats++;
  return marker;
}

/** "NaN", "Infinity" or "-Infinity", which no JSON document can hold as numbers; null for a finite one. */
function nonFiniteMarker(value: number): string | null {
  return Number.isFinite(value) ? null : String(value);
}
