// Writes, compares and rounds decoded values exactly as Python does. Stored records contain these texts, and hashes of
// them tell matches apart, so every character counts, even where a text looks odd.

/** An error of the kind and with the text that Python gives; issue texts copy both. */
export class PythonError extends Error {
  constructor(
    name: 'AttributeError' | 'IndexError' | 'KeyError' | 'TypeError' | 'ValueError',
    message: string,
  ) {
    super(message);
    this.name = name;
  }
}

export function pyTypeName(value: unknown): string {
  if (value === null || value === undefined) return 'NoneType';
  if (typeof value === 'boolean') return 'bool';
  if (typeof value === 'bigint') return 'int';
  if (typeof value === 'number') return Number.isInteger(value) ? 'int' : 'float';
  if (typeof value === 'string') return 'str';
  return Array.isArray(value) ? 'list' : 'dict';
}

/** True for an integer. Here, a boolean does not count as one. */
export function pyIsInt(value: unknown): value is number | bigint {
  return typeof value === 'bigint' || Number.isInteger(value);
}

/** True for an integer or a boolean, which Python counts as an integer. */
export function pyIsInstanceInt(value: unknown): value is boolean | number | bigint {
  return typeof value === 'boolean' || pyIsInt(value);
}

export function pyTruthy(value: unknown): boolean {
  if (typeof value === 'number') return value !== 0;
  if (typeof value !== 'object' || value === null) return Boolean(value);
  if (Array.isArray(value)) return value.length > 0;
  if (value instanceof Map) return value.size > 0;
  return Object.keys(value).length > 0;
}

/**
 * The value if it is a list. A value that Python takes for false, such as null or 0, gives an empty list; any other
 * value throws.
 */
export function pyOrEmptyList<T>(value: unknown): T[] {
  if (!pyTruthy(value)) return [];
  if (Array.isArray(value)) return value;
  throw new PythonError('TypeError', `'${pyTypeName(value)}' object is not iterable`);
}

/**
 * Python's `==`. Numbers are equal when their exact values are, also a bigint and a number. Lists and records are
 * compared by content.
 */
export function pyEq(a: unknown, b: unknown): boolean {
  if (a === null || a === undefined || b === null || b === undefined) return (a ?? null) === (b ?? null);
  if (pyIsNumber(a) && pyIsNumber(b)) {
    // biome-ignore lint/suspicious/noDoubleEquals: only the loose form compares a bigint with a number, exactly
    return a == b;
  }
  if (typeof a !== 'object' || typeof b !== 'object') return a === b;
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    return a.every((item, index) => pyEq(item, b[index]));
  }
  const others = new Map(entriesOf(b));
  const entries = entriesOf(a);
  return (
    entries.length === others.size &&
    entries.every(([key, value]) => others.has(key) && pyEq(value, others.get(key)))
  );
}

function pyIsNumber(value: unknown): boolean {
  return typeof value === 'number' || typeof value === 'bigint' || typeof value === 'boolean';
}

function entriesOf(value: object): [unknown, unknown][] {
  return value instanceof Map ? [...value] : Object.entries(value);
}

export function pyTimes(value: unknown, factor: number): number {
  if (pyIsNumber(value)) return Number(value) * factor;
  throw new PythonError('TypeError', `unsupported operand type(s) for *: '${pyTypeName(value)}' and 'float'`);
}

/** `round(x, 2)`: correctly rounded from the exact binary value, ties to the even hundredth. */
export function pyRound2(x: number): number {
  // `toFixed` would lose the sign of -0.
  if (x === 0) return x;
  // Python rounds 0.125 to the even 0.12, `toFixed` to 0.13. So for .125 and .625 the third decimal is cut off.
  const isTieDown = Math.abs(x) % 0.5 === 0.125;
  return Number(isTieDown ? x.toFixed(3).slice(0, -1) : x.toFixed(2));
}

/** Python's `repr` of a value. A whole number below 2^53 is written as an integer, so 5 gives "5", not "5.0". */
export function pyRepr(value: unknown): string {
  if (value === null || value === undefined) return 'None';
  if (typeof value === 'boolean') return value ? 'True' : 'False';
  if (typeof value === 'number') return Number.isSafeInteger(value) ? String(value) : pyFloatRepr(value);
  if (typeof value === 'string') return pyStrRepr(value);
  if (typeof value !== 'object') return String(value);
  if (Array.isArray(value)) return `[${value.map(pyRepr).join(', ')}]`;
  return `{${entriesOf(value)
    .map(([key, item]) => `${pyStrRepr(String(key))}: ${pyRepr(item)}`)
    .join(', ')}}`;
}

/** `str` of a value: a text stays itself. */
export function pyStr(value: unknown): string {
  return typeof value === 'string' ? value : pyRepr(value);
}

/** `repr` of a float: the shortest digits that read back as the same number, always with a "." or an "e". */
export function pyFloatRepr(x: number): string {
  if (Number.isNaN(x)) return 'nan';
  if (!Number.isFinite(x)) return x > 0 ? 'inf' : '-inf';
  if (x === 0) return Object.is(x, -0) ? '-0.0' : '0.0';
  const size = Math.abs(x);
  if (size >= 1e-4 && size < 1e16) return Number.isInteger(x) ? `${x}.0` : String(x);
  // Python's exponents have two digits at least.
  return x.toExponential().replace(/(?<=[+-])\d$/, '0$&');
}

/**
 * The characters that `repr` may have to escape: backslashes, quotes, and all that Python does not count as printable.
 */
const ESCAPED = /[\\'"]|[^ \P{Z}]|\p{C}/gu;
const SHORT_ESCAPES: Readonly<Record<string, string>> = {
  '\\': '\\\\',
  '\t': '\\t',
  '\n': '\\n',
  '\r': '\\r',
};

/** `repr` of a text. */
export function pyStrRepr(text: string): string {
  const quote = text.includes("'") && !text.includes('"') ? '"' : "'";
  const body = text.replace(ESCAPED, (character) => {
    if (character === "'" || character === '"') return character === quote ? `\\${character}` : character;
    return SHORT_ESCAPES[character] ?? codeEscape(character.codePointAt(0) ?? 0);
  });
  return quote + body + quote;
}

function codeEscape(code: number): string {
  const digits = code.toString(16);
  if (code < 0x100) return `\\x${digits.padStart(2, '0')}`;
  return code < 0x10000 ? `\\u${digits.padStart(4, '0')}` : `\\U${digits.padStart(8, '0')}`;
}
