// Decodes packet bodies by the protocol schema.
import { compileClass, type Pass, type Read } from './class-compiler.ts';
import { type DecodedObject, DecodeError, type NonFiniteCounter, type ProtocolSchema } from './types.ts';
import { Reader } from './wire-reader.ts';

/**
 * An object may hold objects of its own class. Without this limit, a hostile packet could nest them until the stack
 * overflows.
 */
const MAX_NESTING = 100;

const COMPILED = new WeakMap<ProtocolSchema, Map<string, Read<DecodedObject>>>();

/**
 * Decodes an object of the named class from the start of a packet body. Gives the object and the number of bytes read.
 * With `sanitise`, floats such as NaN are counted and replaced by their names.
 */
export function decodeSchemaPacket(
  data: Uint8Array,
  className: string,
  schema: ProtocolSchema,
  sanitise: NonFiniteCounter | null = null,
): [DecodedObject, number] {
  const reader = new Reader(data);
  // Counted separately first, since a packet that cannot be decoded must add nothing to `sanitise`.
  const found = { nonFiniteFloats: 0 };
  const pass: Pass = { nonFinite: sanitise && found, depth: 0 };
  const decoded = classReader(schema, className)(reader, pass);
  if (sanitise) sanitise.nonFiniteFloats += found.nonFiniteFloats;
  return [decoded, reader.position];
}

function classReader(schema: ProtocolSchema, name: string): Read<DecodedObject> {
  return COMPILED.getOrInsertComputed(schema, () => new Map()).getOrInsertComputed(name, () =>
    compileClass(schema, name, (inner) => nestedReader(schema, inner)),
  );
}

/**
 * Reads an object inside another. The class of the inner object is compiled only when the first one is read, since a
 * class may hold itself.
 */
function nestedReader(schema: ProtocolSchema, name: string): Read {
  let read: Read | null = null;
  return (reader, pass) => {
    read ??= classReader(schema, name);
    if (++pass.depth > MAX_NESTING) throw new DecodeError(`Objects nested deeper than ${MAX_NESTING}`);
    const record = read(reader, pass);
    pass.depth--;
    return record;
  };
}
