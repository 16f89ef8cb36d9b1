// The two JSON forms whose text is stored or hashed: every byte of them is a format.

import { PythonError, pyFloatRepr, pyTruthy } from '@orvane/capture';

/** What the record model refuses; a record that fails with it is reported, not stored. */
export class ValueError extends Error {
  override name = 'ValueError';
}

/** The default form: members in their order, characters as they are, ", " and ": " between. */
export function dumpsJson(value: unknown): string {
  if (value === null || typeof value === 'boolean' || typeof value === 'bigint') return String(value);
  if (typeof value === 'string') return JSON.stringify(value);
  if (typeof value === 'number') return formatNumber(value);
  if (Array.isArray(value)) return `[${value.map(dumpsJson).join(', ')}]`;
  if (value instanceof Map) return dumpsMembers([...value]);
  if (isRecord(value)) return dumpsMembers(Object.entries(value));
  throw new PythonError('TypeError', `Object of type ${typeName(value)} is not JSON serializable`);
}

function dumpsMembers(members: [string | number | bigint, unknown][]): string {
  return `{${members.map(([key, value]) => `${JSON.stringify(String(key))}: ${dumpsJson(value)}`).join(', ')}}`;
}

function formatNumber(value: number): string {
  if (!Number.isFinite(value))
    throw new PythonError(
      'ValueError',
      `Out of range float values are not JSON compliant: ${pyFloatRepr(value)}`,
    );
  if (Object.is(value, -0)) return '-0.0';
  const isLarge = Number.isInteger(value) && !Number.isSafeInteger(value);
  return isLarge ? value.toExponential() : String(value);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

function typeName(value: unknown): string {
  return typeof value === 'object' && value !== null ? value.constructor.name : typeof value;
}

/** The form of the content hashes: members sorted by key, ASCII only, with or without spaces between. */
export function pyJsonDumps(value: unknown, { compact }: { compact: boolean }): string {
  const comma = compact ? ',' : ', ';
  const colon = compact ? ':' : ': ';
  const write = (item: unknown): string => {
    if (item === null || typeof item !== 'object') return writeScalar(item);
    if (Array.isArray(item)) return `[${item.map(write).join(comma)}]`;
    const record = item as Record<string, unknown>;
    const members = Object.keys(record)
      .sort()
      .map((key) => escapeAscii(key) + colon + write(record[key]));
    return `{${members.join(comma)}}`;
  };
  return write(value);
}

function writeScalar(value: unknown): string {
  if (typeof value === 'string') return escapeAscii(value);
  if (typeof value !== 'number') return dumpsJson(value);
  if (!Number.isFinite(value)) throw new ValueError('Out of range float values are not JSON compliant');
  return Number.isSafeInteger(value) && !Object.is(value, -0) ? String(value) : pyFloatRepr(value);
}

/** One text in quotes, with everything but printable ASCII escaped. */
export function escapeAscii(text: string): string {
  return JSON.stringify(text).replace(
    /[\x7f-\uffff]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

export const truthy = pyTruthy;

/** The first value unless Python holds it to be false. */
export function or<A, B>(a: A, b: B): A | B {
  return pyTruthy(a) ? a : b;
}
