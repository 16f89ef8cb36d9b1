/*
 * Sorts small hand-written rows through a single column and compares the resulting order, then
 * follows clicks through `nextSort`. A row is a value with an optional count of decided matches,
 * and `sorted` reduces the outcome to the values.
 */
import { expect, test } from 'vitest';
import { nextSort, type SortColumn, sortRows, thinUnder } from './sorting.ts';

type Row = readonly [value: number | string | null | readonly number[], decided?: number];
/**
 * Without `decided` the property is absent, so no row counts as thin.
 */
const column = (decided: boolean): SortColumn<Row> => ({
  key: 'x',
  first: 'desc',
  value: ([value]) => value,
  ...(decided && { decided: ([, count = 0]) => count }),
});
const sorted = (rows: readonly Row[], dir: 'asc' | 'desc', decided = false) =>
  sortRows(rows, [column(decided)], { key: 'x', dir }).map(([value]) => value);

test('thin rows and unknown values stay last in both directions', () => {
  // The last three rows have fewer than 5 decided matches. They form a block of their own below
  // 0.8 and 0.5, sorted by value inside it, with null at its end.
  const rates: Row[] = [
    [0.8, 6],
    [0.5, 12],
    [1, 2],
    [0, 4],
    [null, 0],
  ];
  expect(sorted(rates, 'desc', true)).toEqual([0.8, 0.5, 1, 0, null]);
  expect(sorted(rates, 'asc', true)).toEqual([0.5, 0.8, 0, 1, null]);
  expect(rates.filter(thinUnder([column(true)], { key: 'x', dir: 'asc' }))).toHaveLength(3);
  expect(rates.filter(thinUnder([column(true)], { key: 'gone', dir: 'asc' }))).toHaveLength(0);
});

test('names are compared as a reader does, records by wins and then by losses', () => {
  const names: Row[] = [['Bea'], ['ada'], ['Unit 10'], ['Unit 2'], [null]];
  expect(sorted(names, 'asc')).toEqual(['ada', 'Bea', 'Unit 2', 'Unit 10', null]);
  expect(sorted(names, 'desc')).toEqual(['Unit 10', 'Unit 2', 'Bea', 'ada', null]);
  // Losses are negative, so fewer of them rank higher: -1 minus -2 is 1.
  const records: Row[] = [[[4, 0]], [[5, -2]], [[5, -1]]];
  expect(sorted(records, 'desc')).toEqual([
    [5, -1],
    [5, -2],
    [4, 0],
  ]);
});

test('equal values go by their decided matches, then by the order received', () => {
  const rows: Row[] = [
    [0.5, 6],
    [0.5, 9],
    [0.5, 6],
  ];
  // The count is not turned round with the direction, so 9 leads even when ascending. `indexOf`
  // compares identity, which tells the two equal rows apart.
  const order = sortRows(rows, [column(true)], { key: 'x', dir: 'asc' }).map((row) => rows.indexOf(row));
  expect(order).toEqual([1, 0, 2]);
});

test('a click sorts by the column, the next one turns the order round', () => {
  const name = { key: 'unit', first: 'asc' } as const;
  const first = nextSort({ key: 'record', dir: 'asc' }, name);
  expect([first, nextSort(first, name), nextSort(nextSort(first, name), name)]).toEqual([
    { key: 'unit', dir: 'asc' },
    { key: 'unit', dir: 'desc' },
    { key: 'unit', dir: 'asc' },
  ]);
});
