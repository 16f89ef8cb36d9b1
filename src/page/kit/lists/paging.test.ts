/*
 * Drives the reducer with hand-made actions and reads the result back through `rows` and `view`,
 * with no component or request involved. The first page is never part of the reducer's state, so
 * each check pairs a state with a separate first load. Whether the two fit together is decided by
 * comparing their `gen` numbers, and the cases here are mostly about moments when those numbers
 * differ.
 */
import { expect, test } from 'vitest';
import { cursorPaging } from './paging.ts';

type Page = { matches: number[]; nextBefore: string | null };

const SIZE = 3;
const { initial, reducer, rows, view } = cursorPaging<'matches', Page>('matches', SIZE);

const page = (matches: number[], nextBefore: string | null) => ({ matches, nextBefore });
const loaded = (gen: number, matches: number[], nextBefore: string | null) => ({
  data: { gen, page: page(matches, nextBefore) },
  error: null,
  loading: false,
});

test('older pages follow the first one until the list is found changed', () => {
  const first = loaded(0, [9, 8, 7], '7');
  let state = reducer(initial, { type: 'olderLoaded', gen: 0, page: page([6, 5, 4], '4') });
  state = reducer(state, { type: 'olderLoaded', gen: 0, page: page([3], null) });
  expect(rows(state, first)).toEqual([9, 8, 7, 6, 5, 4, 3]);
  expect(view(state, first, false)).toEqual({ moreAvailable: false, clickCursor: null });

  // A reset raises `gen` to 1 but leaves the older rows in place. They still match `first`, as
  // both carry 0, so all seven rows stay visible until the reload answers.
  state = reducer(state, { type: 'reset', shown: 7 });
  expect(state.want).toBe(7);
  expect(rows(state, first)).toHaveLength(7);
  // Sent for generation 0 while the state is at 1. `toBe` demands the identical object, so a late
  // answer or failure leaves no trace at all.
  const late = { type: 'olderLoaded', gen: 0, page: page([2], null) } as const;
  expect(reducer(state, late)).toBe(state);
  expect(reducer(state, { type: 'olderFailed', gen: 0, error: 'late' })).toBe(state);

  // This page has generation 1 and the stored older rows have 0, so `rows` ignores them and
  // nothing shows twice.
  const again = loaded(1, [10, 9, 8, 7, 6, 5, 4], '4');
  expect(rows(state, again)).toEqual([10, 9, 8, 7, 6, 5, 4]);
  state = reducer(state, { type: 'olderLoaded', gen: 1, page: page([3], null) });
  expect(rows(state, again).at(-1)).toBe(3);
  // `want` never falls below the page size: the larger of 3 and 1 is 3.
  expect(reducer(state, { type: 'reset', shown: 1 }).want).toBe(SIZE);
});

test('older rows can be asked for only when their answer would be kept', () => {
  const first = loaded(0, [9, 8, 7], '7');
  expect(view(initial, first, false)).toEqual({ moreAvailable: true, clickCursor: '7' });
  expect(view(initial, first, true)).toEqual({ moreAvailable: true, clickCursor: null });
  expect(view(initial, { ...first, loading: true }, false).clickCursor).toBeNull();
  // The state is at 1 and the first page at 0. The cursor '7' still keeps the offer visible, but a
  // page asked for now would be dropped, so there is nothing to click.
  const changed = reducer(initial, { type: 'reset', shown: 3 });
  expect(view(changed, first, false)).toEqual({ moreAvailable: true, clickCursor: null });
  expect(view(changed, { ...first, error: 'no' }, false).moreAvailable).toBe(false);
  expect(view(initial, { data: null, error: 'no', loading: false }, false).moreAvailable).toBe(false);
});

test('a failed older page keeps the rows and asks for the same page again', () => {
  const first = loaded(0, [9, 8, 7], '7');
  // The next cursor now comes from this older page, '6', and no longer from the first page's '7'.
  // A failure leaves it alone, so a retry asks for the same page.
  const older = reducer(initial, { type: 'olderLoaded', gen: 0, page: page([6], '6') });
  const failed = reducer(older, { type: 'olderFailed', gen: 0, error: 'no' });
  expect([failed.olderError, rows(failed, first).length]).toEqual(['no', 4]);
  const asked = reducer(failed, { type: 'olderAsked' });
  expect([asked.olderError, view(asked, first, false).clickCursor]).toEqual([null, '6']);
  // Without an error, asking changes nothing.
  expect(reducer(older, { type: 'olderAsked' })).toBe(older);
});
