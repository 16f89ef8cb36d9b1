// Writes long lists of records field by field: a fifth of the text, as names stand there once, and so do repeated texts.

/** Records with the same fields. */
export interface Columns {
  count: number;
  fields: Record<string, Column>;
}

/** The values of one field, in the order of the records. */
type Column =
  | readonly unknown[]
  /** Each text once, and which of them stands where. */
  | { texts: readonly (string | null)[]; places: readonly number[] }
  /** For a field that holds lists of records: all of them in one, and how many belong to each. */
  | { lengths: readonly number[]; records: Columns };

type Fields = Readonly<Record<string, unknown>>;

/** Texts are worth listing when each stands there so many times. */
const REPEATED = 4;

/** Null for what are no records, or not alike: such a list is written as it is. */
export function columnsOf(list: readonly unknown[]): Columns | null {
  const [first] = list;
  if (!list.every(isRecord)) return null;
  const names = Object.keys(first ?? {});
  // A field of this name cannot be set like others.
  if (names.includes('__proto__')) return null;
  const areAlike = list.every((record) => {
    const own = Object.keys(record);
    return own.length === names.length && own.every((name, at) => name === names[at]);
  });
  if (!areAlike) return null;
  const fields: Record<string, Column> = {};
  for (const name of names) {
    const values = list.map((record) => record[name]);
    // A record has no such field in its JSON form.
    if (values.includes(undefined)) return null;
    fields[name] = columnOf(values);
  }
  return { count: list.length, fields };
}

function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !('toJSON' in value);
}

function columnOf(values: readonly unknown[]): Column {
  if (values.every((value) => value === null || typeof value === 'string')) return textColumn(values);
  if (!values.every((value) => Array.isArray(value))) return values;
  const records = columnsOf(values.flat());
  return records === null ? values : { lengths: values.map((list) => list.length), records };
}

function textColumn(values: readonly (string | null)[]): Column {
  const known = new Map<string | null, number>();
  const places: number[] = [];
  for (const text of values) {
    let place = known.get(text);
    if (place === undefined) {
      place = known.size;
      if (place * REPEATED > values.length) return values;
      known.set(text, place);
    }
    places.push(place);
  }
  return { texts: [...known.keys()], places };
}

export function recordsIn({ count, fields }: Columns): Fields[] {
  const columns = Object.entries(fields).map(([name, column]) => [name, valuesIn(column)] as const);
  return Array.from({ length: count }, (_, at) => {
    const record: Record<string, unknown> = {};
    for (const [name, values] of columns) record[name] = values[at];
    return record;
  });
}

function valuesIn(column: Column): readonly unknown[] {
  if ('places' in column) return column.places.map((place) => column.texts[place]);
  if (!('lengths' in column)) return column;
  const records = recordsIn(column.records);
  let from = 0;
  return column.lengths.map((length) => {
    from += length;
    return records.slice(from - length, from);
  });
}
