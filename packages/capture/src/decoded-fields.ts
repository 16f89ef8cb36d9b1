// Reads the fields of a decoded packet by their position in the schema, never by name.
import { PythonError } from './python-text.ts';
import type { Decoded, EnumValue, ProtocolSchema } from './types.ts';

/** A decoded value as a plain tree whose fields are named by position: "f0", "f1" and so on. */
export type Numbered =
  null | boolean | number | bigint | string | EnumValue | Numbered[] | { [field: string]: Numbered };

/** A value that is nested deeper than this is written as "<max-depth>". */
export const NUMBERED_DEPTH = 12;

/** True for a plain record: not a list, not a map. */
export function isDict(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Map);
}

/** The record's own value under a key, or null. */
export function dictGet<T>(record: Readonly<Record<string, T>>, key: string): T | null {
  return Object.hasOwn(record, key) ? (record[key] ?? null) : null;
}

/** The field values of a decoded object in the schema's order; empty for anything else. */
export function orderedValues(obj: unknown, schema: ProtocolSchema): Decoded[] {
  if (!isDict(obj) || typeof obj.$type !== 'string' || !Object.hasOwn(schema.classes, obj.$type)) return [];
  const record = obj as Record<string, Decoded | undefined>;
  return schema.classes[obj.$type]!.order.map((field) => record[field[0]] ?? null);
}

/** The element at a position, or null where the list has none. */
export function at<T>(list: readonly T[], index: number): T | null {
  return list[index] ?? null;
}

/** The element at a position. Throws when the list is too short: the text of this error is stored with the match. */
export function pyIndex<T>(list: readonly T[], index: number): T | null {
  if (index >= list.length) throw new PythonError('IndexError', 'list index out of range');
  return list[index] ?? null;
}

/** The member name of a decoded enum value, or null. */
export function enumName(value: unknown): string | null {
  if (!isDict(value) || !Object.hasOwn(value, 'value')) return null;
  return dictGet(value, 'name') as string | null;
}

/**
 * A copy of the value in which each decoded object has its class name as `_schema_type`, and its fields named by
 * position. No packet decodes to a plain record, but a caller may have put objects into one: it keeps its field names.
 */
export function genericNumbered(value: unknown, schema: ProtocolSchema, depth = 0): Numbered {
  if (depth > NUMBERED_DEPTH) return '<max-depth>';
  if (typeof value !== 'object' || value === null) return (value ?? null) as Numbered;
  if (Array.isArray(value)) return value.map((item) => genericNumbered(item, schema, depth + 1));
  if (!isDict(value) || isEnumValue(value)) return value as Numbered;
  const result: { [field: string]: Numbered } = {};
  if ('$type' in value) {
    result._schema_type = value.$type as string;
    orderedValues(value, schema).forEach((item, index) => {
      result[`f${index}`] = genericNumbered(item, schema, depth + 1);
    });
  } else {
    for (const field in value) result[field] = genericNumbered(value[field], schema, depth + 1);
  }
  return result;
}

function isEnumValue(value: Record<string, unknown>): value is Record<string, unknown> & EnumValue {
  if (!('value' in value)) return false;
  for (const key in value) if (key !== 'value' && key !== 'name') return false;
  return true;
}

/**
 * Searches the value and all that it holds for an enum member that `names` lists. Gives the first such name, or null.
 */
export function findEnumName(value: unknown, names: ReadonlySet<string>): string | null {
  if (typeof value !== 'object' || value === null) return null;
  if (isDict(value) && typeof value.name === 'string' && names.has(value.name)) return value.name;
  for (const item of Object.values(value)) {
    const found = findEnumName(item, names);
    if (found !== null) return found;
  }
  return null;
}
