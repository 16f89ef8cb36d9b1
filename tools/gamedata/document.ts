// Writes the data files with one entry on each line, so that a comparison of two versions shows which entries changed.
// Also makes digests of their content.
import { sha256Hex } from '@orvane/base';

/**
 * Writes a value as JSON text. Down to `depth`, each member of an object or list has a line of its own; anything deeper
 * stands on one line.
 */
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
 * The digest of a table's content. Data files name the tables that they were made from as "tables/NAME.json", with this
 * digest. The invented game has no such files: its tables stand in world.ts.
 */
export const tableDigest = (table: unknown): string => sha256Hex(JSON.stringify(table));

/** Turns a list of records into an object whose keys are their ids. */
export const byId = <T extends { readonly id: number }>(records: readonly T[]): Readonly<Record<string, T>> =>
  Object.fromEntries(records.map((record) => [record.id, record]));
