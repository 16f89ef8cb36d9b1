// How a table is sorted by the column that the player chose: what is thin or unknown stands last either way.
import { useState } from 'react';
import { compareText } from '../formatters.ts';

export type SortValue = number | string | readonly number[] | null;

export interface SortColumn<Row> {
  key: string;
  /** By what the column sorts; without it, it does not. */
  value?(row: Row): SortValue;
  /** The direction of the first click: the largest come first as a rule. */
  first?: 'asc' | 'desc';
  /** How many decided matches stand behind the value, where that says how much it is worth. */
  decided?(row: Row): number;
}

/** All that a click on the head of a column asks of it. */
type Head = Pick<SortColumn<never>, 'key' | 'first'>;

interface TableSort {
  key: string;
  dir: 'asc' | 'desc';
}

/** One table's sort, and what a click on a header does. */
export interface TableSorting {
  sort: TableSort | null;
  onSort(column: Head): void;
}

/** With fewer decided matches than this, a win rate says little. */
export const THIN_DECIDED = 5;

export function isThin(decided: number): boolean {
  return decided < THIN_DECIDED;
}

/** Lists go by their first part that differs, then by their length; values of two kinds have no order. */
function compareValues(a: NonNullable<SortValue>, b: NonNullable<SortValue>): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b;
  if (typeof a === 'string' && typeof b === 'string') return compareText(a, b);
  if (typeof a !== 'object' || typeof b !== 'object') return 0;
  const differences = a.map((part, at) => part - (b[at] ?? part));
  return differences.find((difference) => difference !== 0) ?? a.length - b.length;
}

function activeColumn<Row>(
  columns: readonly SortColumn<Row>[],
  sort: TableSort | null,
): SortColumn<Row> | null {
  return columns.find(({ key }) => key === sort?.key) ?? null;
}

export function sortRows<Row>(
  rows: readonly Row[],
  columns: readonly SortColumn<Row>[],
  sort: TableSort | null,
): readonly Row[] {
  const { value, decided } = activeColumn(columns, sort) ?? {};
  if (value === undefined || sort === null) return rows;
  const sign = sort.dir === 'asc' ? 1 : -1;
  const sinks = thinUnder(columns, sort);
  const ranked = rows.map((row) => ({
    row,
    thin: sinks(row),
    value: value(row),
    decided: decided?.(row) ?? 0,
  }));
  ranked.sort(
    (a, b) =>
      Number(a.thin) - Number(b.thin) ||
      Number(a.value === null) - Number(b.value === null) ||
      (a.value === null || b.value === null ? 0 : sign * compareValues(a.value, b.value)) ||
      b.decided - a.decided,
  );
  return ranked.map(({ row }) => row);
}

export function nextSort(current: TableSort | null, { key, first = 'desc' }: Head): TableSort {
  if (current?.key !== key) return { key, dir: first };
  return { key, dir: current.dir === 'asc' ? 'desc' : 'asc' };
}

/** Tells the rows that the active column can say little about. */
export function thinUnder<Row>(
  columns: readonly SortColumn<Row>[],
  sort: TableSort | null,
): (row: Row) => boolean {
  const decided = activeColumn(columns, sort)?.decided;
  return (row) => decided !== undefined && isThin(decided(row));
}

/** Keeps the order that the player chose; tables that are given the same sorting turn together. */
export function useTableSort(): TableSorting {
  const [sort, setSort] = useState<TableSort | null>(null);
  return { sort, onSort: (column) => setSort((current) => nextSort(current, column)) };
}
