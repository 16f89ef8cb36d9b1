// Counting tables, and the orders in which their entries are written and ranked.
import { textAsc } from '@orvane/base';

/** How often each key was counted. Numbers are kept as their decimal texts. */
export type Counts = Map<string, number>;
export type CountRecord = Record<string, number>;

/** The most frequent key of a table. */
export interface Modal {
  key: string;
  count: number;
  total: number;
  share: number;
}

const DECIMAL = /^-?\d+(\.\d+)?$/;

export function inc(counts: Counts, key: string | number, by = 1): void {
  const text = String(key);
  counts.set(text, (counts.get(text) ?? 0) + by);
}

export function addCounts(counts: Counts, added: Readonly<CountRecord>, factor = 1): void {
  for (const [key, count] of Object.entries(added)) inc(counts, key, count * factor);
}

/** Adds each count to the sum of the same name. */
export function addUp<Sums extends object>(sums: Sums, counts: Sums): void {
  const total = sums as Record<string, number>;
  for (const [key, count] of Object.entries(counts)) total[key] = (total[key] ?? 0) + count;
}

export function sumOf(counts: ReadonlyMap<string, number>): number {
  let sum = 0;
  for (const count of counts.values()) sum += count;
  return sum;
}

/** Writes a table as a record, ordered by number when every key is a number, otherwise by text. */
export function objFromMap<Value, Written = Value>(
  map: ReadonlyMap<string, Value>,
  mapValue: (value: Value) => Written = (value) => value as unknown as Written,
): Record<string, Written> {
  const keys = [...map.keys()];
  if (keys.every((key) => DECIMAL.test(key))) keys.sort((a, b) => Number(a) - Number(b));
  else keys.sort();
  return Object.fromEntries(keys.map((key) => [key, mapValue(map.get(key)!)]));
}

/** By number when both keys are different numbers, else by text. */
export function keyAsc(a: string, b: string): number {
  const difference = Number(a) - Number(b);
  return Number.isFinite(difference) && difference !== 0 ? difference : textAsc(a, b);
}

/** The most frequent entries; of equal ones those with the lower key. */
export function topEntries(counts: ReadonlyMap<string, number>, limit: number): [string, number][] {
  return [...counts].sort(([a, inA], [b, inB]) => inB - inA || keyAsc(a, b)).slice(0, limit);
}

/** Null for an empty table. */
export function modalOf(counts: ReadonlyMap<string, number>): Modal | null {
  const [top] = topEntries(counts, 1);
  if (!top) return null;
  const [key, count] = top;
  const total = sumOf(counts);
  return { key, count, total, share: total === 0 ? 0 : count / total };
}
