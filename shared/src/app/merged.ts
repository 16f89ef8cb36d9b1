// Writes what tells the same again and again, as a fight does at each of its steps, so that equal records stand there once.

/** A record or list with all in it. */
export interface Merged {
  forms: readonly Form[];
  /** Each begins with the place of its form. What stands in a record comes before it, and the whole comes last. */
  records: readonly (readonly unknown[])[];
}

/** The names of a record's fields, null for a list, and for each value a letter that says what stands for it. */
type Form = readonly [names: readonly string[] | null, kinds: string];

/** The value itself. */
const VALUE = 'v';
/** The place of another record. */
const RECORD = 'r';
/** Null, for what is undefined: no such field is in a record's JSON form. */
const NOTHING = 'n';

type Whole = Readonly<Record<string, unknown>> | readonly unknown[];

/** So far down, each record is a step of its own: deep enough for the steps of a fight in an answer. */
const STEP_DEPTH = 3;

/** Gives the JSON text of a `Merged`. */
export function* mergedText(whole: Whole): Generator<void, string> {
  const forms = new Map<string, number>();
  const records = new Map<string, number>();

  function add(part: Whole, values: readonly unknown[], kinds: string): number {
    const names = Array.isArray(part) ? 'null' : JSON.stringify(Object.keys(part));
    return placeOf(records, JSON.stringify([placeOf(forms, `[${names},"${kinds}"]`), ...values]));
  }
  function place(part: Whole): number {
    let kinds = '';
    const values: unknown[] = Object.values(part);
    for (let at = 0; at < values.length; at++) {
      const value = values[at];
      const holds = isWhole(value);
      kinds += holds ? RECORD : value === undefined ? NOTHING : VALUE;
      if (holds) values[at] = place(value);
    }
    return add(part, values, kinds);
  }
  function* placeInSteps(part: Whole, depth: number): Generator<void, number> {
    yield;
    if (depth === 0) return place(part);
    let kinds = '';
    const values: unknown[] = [];
    for (const value of Object.values(part)) {
      const holds = isWhole(value);
      kinds += holds ? RECORD : value === undefined ? NOTHING : VALUE;
      values.push(holds ? yield* placeInSteps(value, depth - 1) : value);
    }
    return add(part, values, kinds);
  }

  yield* placeInSteps(whole, STEP_DEPTH);
  return `{"forms":[${[...forms.keys()].join()}],"records":[${[...records.keys()].join()}]}`;
}

function placeOf(places: Map<string, number>, text: string): number {
  const known = places.get(text);
  if (known !== undefined) return known;
  places.set(text, places.size);
  return places.size - 1;
}

function isWhole(value: unknown): value is Whole {
  // A field of the second name cannot be set like others: its record is written as it is.
  return (
    typeof value === 'object' && value !== null && !('toJSON' in value) && !Object.hasOwn(value, '__proto__')
  );
}

/** Whether there are more records and lists in a value than this. */
export function holdsMore(value: unknown, most: number): value is Whole {
  let count = 0;
  const isOver = (part: unknown): boolean => {
    if (!isWhole(part)) return false;
    count += 1;
    return count > most || Object.values(part).some(isOver);
  };
  return isOver(value);
}

/** Equal records are the same one afterwards: nobody may change any of them. */
export function unmerged({ forms, records }: Merged): unknown {
  const made: unknown[] = [];
  // One plain loop: a page runs this once, before any of it has been compiled.
  for (const values of records) {
    const [names, kinds] = forms[values[0] as number]!;
    const list: unknown[] = [];
    const record: Record<string, unknown> = {};
    for (let at = 0; at < kinds.length; at++) {
      const kind = kinds[at];
      const value = kind === RECORD ? made[values[at + 1] as number] : values[at + 1];
      if (names === null) list.push(value);
      else if (kind !== NOTHING) record[names[at]!] = value;
    }
    made.push(names === null ? list : record);
  }
  return made.at(-1);
}
