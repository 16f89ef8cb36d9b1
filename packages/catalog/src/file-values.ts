// Reads single values out of a data file. A data pack may hold anything, so a value of another type reads as absent.
import { isPlainObject } from '@orvane/base';
import type { LocalizedText } from './locale.ts';
import type { CatalogId, JsonObject } from './types.ts';

export function textOf(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

export function numberOf(value: unknown): number | null {
  return typeof value === 'number' ? value : null;
}

export function localizedOf(value: unknown): LocalizedText | null {
  return isPlainObject(value) ? (value as LocalizedText) : null;
}

/** A missing table reads as an empty one. */
export function tableOf(value: unknown): JsonObject {
  return isPlainObject(value) ? value : {};
}

/** The entries of a list that can be read; null for what is no list. */
export function listOf<T>(value: unknown, read: (entry: unknown) => T | null): T[] | null {
  return Array.isArray(value) ? value.map(read).filter((entry) => entry !== null) : null;
}

/** The decimal text under which a table keeps an id; null for what is no whole number. */
export function idKey(id: unknown): string | null {
  if (typeof id === 'bigint' || Number.isInteger(id)) return `${id}`;
  if (typeof id !== 'string') return null;
  const text = id.trim();
  return /^-?[0-9]+$/.test(text) ? BigInt(text).toString() : null;
}

/** A table's own entry. What every object inherits, such as "constructor", is no entry. */
export function entryOf(table: JsonObject, key: string): JsonObject | null {
  const entry = Object.hasOwn(table, key) ? table[key] : null;
  return isPlainObject(entry) ? entry : null;
}

/** The record that an id names, as `read` makes it of the file's entry and its key. */
export function recordOf<T>(
  table: JsonObject,
  id: CatalogId,
  read: (entry: JsonObject, key: string) => T,
): T | null {
  const key = idKey(id);
  if (key === null) return null;
  const entry = entryOf(table, key);
  return entry && read(entry, key);
}
