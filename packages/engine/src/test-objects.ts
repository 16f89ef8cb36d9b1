// Makes decoded objects for tests from lists of field values. Each object has a class of its own in a small schema.
import type { Decoded, DecodedObject, EnumValue, FieldKind, ProtocolSchema } from '@orvane/capture';

interface TestObjects {
  schema: ProtocolSchema;
  /** An object with these field values; an enum value makes its field one of kind "enum". */
  object(...values: Decoded[]): DecodedObject;
  /** An object with `length` fields: the given values at their positions, and null everywhere else. */
  sparse(length: number, values: Record<number, Decoded>): DecodedObject;
}

export function testObjects(base: Partial<ProtocolSchema> = {}): TestObjects {
  const schema: ProtocolSchema = { classes: {}, enums: {}, packet_ids: {}, ...base };
  const object = (...values: Decoded[]): DecodedObject => {
    const $type = `Class${Object.keys(schema.classes).length}`;
    const fields: Record<string, string> = {};
    const order: [string, FieldKind][] = [];
    const record: DecodedObject = { $type };
    for (const [index, value] of values.entries()) {
      const field = `field${index}`;
      fields[field] = typeText(value);
      order.push([field, isEnum(value) ? 'enum' : 'value']);
      record[field] = value;
    }
    schema.classes[$type] = { fields, order };
    return record;
  };
  const sparse = (length: number, values: Record<number, Decoded>) =>
    object(...Array.from({ length }, (_, index) => values[index] ?? null));
  return { schema, object, sparse };
}

export function member(value: number, name: string | null): EnumValue {
  return { value, name };
}

function isEnum(value: Decoded): value is EnumValue {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !('$type' in value);
}

function typeText(value: Decoded): string {
  if (isEnum(value)) return 'SomeEnum';
  if (Array.isArray(value)) return 'List<int>';
  if (typeof value === 'bigint') return 'long';
  if (typeof value === 'number') return 'int';
  if (typeof value === 'string') return 'string';
  if (typeof value === 'boolean') return 'bool';
  return value?.$type ?? 'SomeClass';
}
