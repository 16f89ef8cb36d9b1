// What all readers of decoded packets need: ways to the values inside a packet, and a bounded list of what went wrong.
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

/** Field positions, each inside the record before it. */
export type Path = readonly number[];

/** Nobody reads more, and a hostile packet could bring any number. */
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
    // The decoder, too, reads a type without the spaces around it.
    return order.map(([field, kind]) => ({ type: fields[field]!.trim(), kind }));
  });
}

/** Each field value of a decoded object with what the schema says of it; none for any other value. */
export function typedValues(object: Decoded, schema: ProtocolSchema): [Decoded, DeclaredField][] {
  const fields = isDict(object) && typeof object.$type === 'string' ? fieldsOf(schema, object.$type) : [];
  return orderedValues(object, schema).map((value, index) => [value, fields[index]!]);
}

/** A value as a decoded enum; null for any other. */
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

/** Adds an issue if there is room for it, and tells whether there was. */
export function addIssue(issues: string[], issue: string): boolean {
  if (issues.length >= MAX_ISSUES) return false;
  issues.push(issue);
  return true;
}

/** Adds an issue that every unit and every hit of a fight would repeat. */
export function addIssueOnce(issues: string[], issue: string): void {
  if (!issues.includes(issue)) addIssue(issues, issue);
}
