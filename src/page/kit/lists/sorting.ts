// Sorts a table by a column. Rows without a value or with too few matches come last in both directions.
import { useState } from 'react';
import { compareText } from '../formatters.ts';

export type SortValue = number | string | readonly number[] | null;

export interface SortColumn<Row> {
  key: string;
  /** The value by which the column is sorted. Without `value` the column cannot be sorted. */
  value?(row: Row): SortValue;
  /** The direction after the first click; descending unless set. */
  first?: 'asc' | 'desc';
  /** How many decided matches the value counts. Rows with too few of them come last. */
  decided?(row: Row): number;
}

type Head = Pick<SortColumn<never>, 'key' | 'first'>;

interface TableSort {
  key: string;
  dir: 'asc' | 'desc';
}

/** How a table is sorted, and the handler for a click on a column's head. */
export interface TableSorting {
  sort: TableSort | null;
  onSort(column: Head): void;
}

/** With fewer decided matches than this, a win rate says little. */
export const THIN_DECIDED = 5;

export function isThin(decided: number): boolean {
  return decided < THIN_DECIDED;
}

/** Lists are compared by their first different part, then by their length. Values of different types count as equal. */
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

/** Whether a row has too few matches for the column by which the table is sorted. */
export function thinUnder<Row>(
  columns: readonly SortColumn<Row>[],
  sort: TableSort | null,
): (row: Row) => boolean {
  const decided = activeColumn(columns, sort)?.decided;
  return (row) => decided !== undefined && isThin(decided(row));
}

/** The sorting of a table. Tables that share one are sorted together. */
export function useTableSort(): TableSorting {
  const [sort, setSort] = useState<TableSort | null>(null);
  return { sort, onSort: (column) => setSort((current) => nextSort(current, column)) };
}
