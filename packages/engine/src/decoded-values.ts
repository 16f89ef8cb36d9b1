// For all readers of decoded packets: finds values inside a packet, and limits the list of issues.
import {
  at,
  type Decoded,
  dictGet,
  type EnumValue,
  type FieldKind,
  isDict,
  orderedValues,
  type ProtocolSchema,
} from '@orvane/capture';

/** The way to a value inside a packet: the position of a field, then of a field inside that one, and so on. */
export type Path = readonly number[];

/** Nobody reads a longer list, and a crafted packet could cause any number of issues. */
const MAX_ISSUES = 100;

export function valueAt(object: Decoded, schema: ProtocolSchema, path: Path): Decoded {
  return path.reduce<Decoded>((value, position) => at(orderedValues(value, schema), position), object);
}

interface DeclaredField {
  type: string;
  kind: FieldKind;
}

const FIELDS = new WeakMap<ProtocolSchema, Map<string, readonly DeclaredField[]>>();

/** The fields of a class in schema order; none for a class that the schema lacks. */
export function fieldsOf(schema: ProtocolSchema, className: string): readonly DeclaredField[] {
  return FIELDS.getOrInsertComputed(schema, () => new Map()).getOrInsertComputed(className, () => {
    const { order, fields } = dictGet(schema.classes, className) ?? { order: [], fields: {} };
    // The decoder also ignores spaces around a type.
    return order.map(([field, kind]) => ({ type: fields[field]!.trim(), kind }));
  });
}

/** The field values of a decoded object, each with its declaration in the schema. Empty for any other value. */
export function typedValues(object: Decoded, schema: ProtocolSchema): [Decoded, DeclaredField][] {
  const fields = isDict(object) && typeof object.$type === 'string' ? fieldsOf(schema, object.$type) : [];
  return orderedValues(object, schema).map((value, index) => [value, fields[index]!]);
}

/** The value if it is a decoded enum value, otherwise null. */
export function enumOf(value: Decoded): EnumValue | null {
  if (!isDict(value) || typeof value.value !== 'number') return null;
  return { value: value.value, name: typeof value.name === 'string' ? value.name : null };
}

export function listOf(value: Decoded): Decoded[] {
  return Array.isArray(value) ? value : [];
}

/** The first of a packet's fields that is a list. */
export function firstList(packet: Decoded, schema: ProtocolSchema): Decoded[] | null {
  return orderedValues(packet, schema).find((value) => Array.isArray(value)) ?? null;
}

/** Adds an issue unless the list is full. Returns whether the issue was added. */
export function addIssue(issues: string[], issue: string): boolean {
  if (issues.length >= MAX_ISSUES) return false;
  issues.push(issue);
  return true;
}

/** Adds an issue unless it is listed already. For issues that every unit or hit of a fight would repeat. */
export function addIssueOnce(issues: string[], issue: string): void {
  if (!issues.includes(issue)) addIssue(issues, issue);
}
