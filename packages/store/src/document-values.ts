// Reads values of match documents. They come from packets, which anybody may forge: a value of the wrong type becomes
// null, and an object or list of the wrong type fails the whole document.
import { isPlainObject } from '@orvane/base';
import { pyTruthy } from '@orvane/capture';
import { ValueError } from '@orvane/engine';

export type JsonObject = Record<string, unknown>;

/** The members of an object or a map, for example of the packet counts. Null has none; anything else fails. */
export function obj(value: unknown): JsonObject {
  if (value == null) return {};
  if (value instanceof Map) return Object.fromEntries(value);
  if (!isObject(value)) throw new ValueError('Expected an object');
  return value;
}

export function isObject(value: unknown): value is JsonObject {
  return isPlainObject(value) && !(value instanceof Uint8Array);
}

/** A member of an object or map; null for anything else. */
export function member(value: unknown, key: string): unknown {
  return isObject(value) ? obj(value)[key] : null;
}

export function items(value: unknown, limit = 100): unknown[] {
  if (value == null) return [];
  if (!Array.isArray(value) || value.length > limit) throw new ValueError('Invalid or oversized list');
  return value;
}

/** What is empty counts as false, as in Python: the format of stored records is defined so. */
export const truthy = pyTruthy;

/** The first value if it is `truthy`, else the second. */
export function or<A, B>(a: A, b: B): A | B {
  return truthy(a) ? a : b;
}

export function boolean(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null;
}

/**
 * The value as a number if it is an integer; null for anything else, and for a bigint that a number cannot hold
 * exactly.
 */
export function integerOf(value: unknown): number | null {
  if (Number.isInteger(value)) return value as number;
  const exact = typeof value === 'bigint' && Number.isSafeInteger(Number(value));
  return exact ? Number(value) : null;
}

/** A text, or a number in digits. */
export function textOf(value: unknown): string | null {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'bigint' ? value.toString() : null;
}
