// Takes apart the type texts of the protocol schema, such as "List<T>", "Dictionary<K, V>" or the name of an enum.
// White space around a text does not matter, except in `enumValues`.
import type { ProtocolSchema } from './types.ts';

const GENERIC = /^(List|HashSet)<(.*)>$/;
const DICTIONARY = /^Dictionary<(.*)>$/;
const NO_MEMBERS: Readonly<Record<string, string>> = {};

/** The collection and the element type of a list or set, or null for any other type. */
export function splitGeneric(typeName: string): [string, string] | null {
  const parts = GENERIC.exec(typeName.trim());
  return parts && [parts[1]!, parts[2]!.trim()];
}

/**
 * The key and value types of a dictionary, or null for any other type. Split at the outermost comma, because both may
 * hold commas of their own.
 */
export function splitDictionary(typeName: string): [string, string] | null {
  const inner = DICTIONARY.exec(typeName.trim())?.[1] ?? '';
  let level = 0;
  for (let index = 0; index < inner.length; index++) {
    if (inner[index] === '<') level++;
    else if (inner[index] === '>') level--;
    else if (inner[index] === ',' && level === 0) {
      const key = inner.slice(0, index).trim();
      const value = inner.slice(index + 1).trim();
      return key && value ? [key, value] : null;
    }
  }
  return null;
}

/** The element type of a collection or an array. For any other type, the type itself. */
export function elementType(typeName: string): string {
  const name = typeName.trim();
  return splitGeneric(name)?.[1] ?? (name.endsWith('[]') ? name.slice(0, -2) : name);
}

/**
 * The names of an enum's members by their number. An enum is looked up by its full name, then by the last part of that
 * name.
 */
export function enumValues(schema: ProtocolSchema, typeName: string): Readonly<Record<string, string>> {
  for (const name of [typeName, typeName.slice(typeName.lastIndexOf('.') + 1)])
    if (Object.hasOwn(schema.enums, name)) return schema.enums[name]!;
  return NO_MEMBERS;
}

/** Whether the type, or the element type of a collection, names an enum. */
export function isEnumType(schema: ProtocolSchema, typeName: string): boolean {
  return enumValues(schema, elementType(typeName)) !== NO_MEMBERS;
}

/** Whether an enum field may have this type: an enum by name, or a list of one. */
export function isSerializableEnumForm(typeName: string): boolean {
  const name = typeName.trim();
  const [collection, element] = splitGeneric(name) ?? ['', name];
  return collection !== 'HashSet' && !element.endsWith('>') && !element.endsWith('[]');
}
