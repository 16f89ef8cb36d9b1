// The form of the written data files: one entry a line, so that a change shows as the entry it touches, and stable digests.
import { sha256Hex } from '@orvane/base';

/** JSON text whose objects and lists open onto lines of their own down to `depth`, and stand on one line below it. */
export const toJson = (value: unknown, depth: number, step = ' '): string =>
  `${write(value, depth, step, '')}\n`;

const write = (value: unknown, depth: number, step: string, indent: string): string => {
  if (depth === 0 || typeof value !== 'object' || value === null) return JSON.stringify(value);
  const inner = indent + step;
  const entries = Array.isArray(value)
    ? value.map((item) => write(item, depth - 1, step, inner))
    : Object.entries(value)
        .filter(([, item]) => item !== undefined)
        .map(([key, item]) => `${JSON.stringify(key)}: ${write(item, depth - 1, step, inner)}`);
  const [open, close] = Array.isArray(value) ? '[]' : '{}';
  return entries.length === 0
    ? `${open}${close}`
    : `${open}\n${inner}${entries.join(`,\n${inner}`)}\n${indent}${close}`;
};

/**
 * The digest of a table's content, however it is written. Data files name the tables that they were made from, with
 * this digest, as "tables/NAME.json". The tables of the invented game have no such files: they stand in world.ts.
 */
export const tableDigest = (table: unknown): string => sha256Hex(JSON.stringify(table));

/** A keyed table from records, by their `id`. */
export const byId = <T extends { readonly id: number }>(records: readonly T[]): Readonly<Record<string, T>> =>
  Object.fromEntries(records.map((record) => [record.id, record]));
