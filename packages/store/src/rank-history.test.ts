/*
 * Checks that sightings of one rank history entry end up as one row per owner, and what that row
 * keeps from each of them. Every test gets a store of its own, records entries through it and
 * mostly reads the table back in order of id. Hashing and moving are called directly, since both
 * work below the store's own methods.
 */
import { beforeEach, expect, test } from 'vitest';
import type { StoreContext } from './context.ts';
import { entryHash, moveHistoryEntries } from './rank-history.ts';
import type { Store } from './store.ts';
import { memoryStore } from './test-matches.ts';

let store: Store;
beforeEach(() => {
  store = memoryStore();
});

const seen = { raw: { f0: 1 }, capturedAt: '2026-09-23T18:00:00.000Z', source: 'live-lobby' };
const owned = { ...seen, uid: '42', source: 'session', capturedMatchId: '7' };
const rows = () =>
  store.driver
    .prepare('SELECT uid, match_id, source, captured_match_id FROM history_entries ORDER BY id')
    .all();

test('the hash of an entry depends on its owner and its text', () => {
  const raw = '{"f0": 1}';
  // The hash covers the owner, a line break and the exact JSON text. Stored rows are found by it,
  // so a change to its format would leave them unmatched.
  expect(entryHash(42n, raw)).toBe('33a7c94ba0b3354c9737a975a83eee3e5ad5b99afc04afae9e25860f8d555f6b');
  expect(entryHash(null, raw)).toBe('8afcdee8b23f72e60348f9b52ac229c97ac174b1b55a912eeee4e6ba89dbd79e');
});

test('a lobby entry is claimed by the owner that a match gives it, and outlives the match', () => {
  expect(store.recordHistoryEntries([seen, { ...seen, raw: null }])).toEqual({
    inserted: 1,
    merged: 0,
    nullEntries: 1,
  });
  // The first sighting adds match 5, but the row's source stays because only a session source is
  // replaced. The second finds no row of owner 42, so it claims the ownerless one and adds match
  // 7.
  expect(store.recordHistoryEntries([{ ...seen, matchId: '5', source: 'import-lobby' }, owned])).toEqual({
    inserted: 0,
    merged: 2,
    nullEntries: 0,
  });
  expect(rows()).toEqual([{ uid: 42, match_id: 5, source: 'live-lobby', captured_match_id: 7 }]);
});

test('an owned entry seen in the lobby takes the lobby as its source', () => {
  store.recordHistoryEntries([owned]);
  store.recordHistoryEntries([seen]);
  expect(rows()).toEqual([{ uid: 42, match_id: null, source: 'live-lobby', captured_match_id: 7 }]);
});

test('an entry without an owner joins the row that was seen with the same match', () => {
  store.recordHistoryEntries([owned, { ...owned, uid: '43', capturedMatchId: '8' }]);
  // Both rows hold the same text. The one captured with match 8 wins although the other has the
  // lower id.
  store.recordHistoryEntries([{ ...seen, matchId: '5', capturedMatchId: '8' }]);
  expect(rows().map((row) => row.match_id)).toEqual([null, 5]);
});

test('two rows of the same entry, with and without an owner, become one', () => {
  store.recordHistoryEntries([owned]);
  // Inserted by hand, because recording an ownerless entry would join it to the owned row at once.
  // The text needs the same spacing as the recorded one, or the hashes differ.
  store.driver
    .prepare(
      `INSERT INTO history_entries (captured_at, match_id, raw, source, entry_hash)
       VALUES ('', 5, '{"f0": 1}', 'live-lobby', ?)`,
    )
    .run(entryHash(null, '{"f0": 1}'));
  store.recordHistoryEntries([owned]);
  expect(rows()).toEqual([{ uid: 42, match_id: 5, source: 'live-lobby', captured_match_id: 7 }]);
});

test("a match's entries move to another owner and merge with what is there", () => {
  const other = { ...owned, raw: { f0: 2 }, capturedMatchId: '9' };
  const unrelated = { ...owned, raw: { f0: 3 }, capturedMatchId: '9' };
  store.recordHistoryEntries([owned, other, unrelated, { ...owned, uid: '43', matchId: '6' }]);
  const context = { driver: store.driver } as StoreContext;
  // Entry 1 is picked by match 7 and entry 2 by its text, which counts once though listed twice.
  // Owner 43 already has entry 1, so that one merges and keeps match 6.
  const move = { from: 42n, to: 43n, capturedMatchId: 7n, raws: ['{"f0": 2}', '{"f0": 2}'] };
  expect(moveHistoryEntries(context, move)).toEqual({ moved: 1, merged: 1 });
  expect(rows().map((row) => [row.uid, row.match_id])).toEqual([
    [43, null],
    [42, null],
    [43, 6],
  ]);
});

test('entries are listed newest first, by match and by owner', () => {
  // This match id is beyond 2^53, so it would lose digits as a number.
  store.recordHistoryEntries([
    owned,
    { ...seen, raw: { f0: 2 }, capturedAt: '2026-09-24T18:00:00.000Z', matchId: '9107199254740993001' },
  ]);
  expect(store.listHistoryEntries()).toMatchObject([
    { uid: null, matchId: '9107199254740993001', raw: { f0: 2 }, rawJson: '{"f0": 2}' },
    { uid: '42', capturedMatchId: '7', pseudonym: null },
  ]);
  const count = (options: object) => store.listHistoryEntries(options).length;
  expect([{ matchId: '7' }, { uid: 42 }, { matchId: '7', uid: '41' }, { limit: 1 }].map(count)).toEqual([
    1, 1, 0, 1,
  ]);
  // An unusable id finds nothing, instead of being dropped as a filter.
  expect([{ matchId: 'x' }, { matchId: 0 }, { uid: '' }].map(count)).toEqual([0, 0, 0]);
});

test('nothing is stored when one entry of a call is bad', () => {
  // The first entry is valid and inserted before the second throws, so the transaction has to roll
  // it back.
  expect(() => store.recordHistoryEntries([seen, { ...seen, capturedAt: '' }])).toThrow(/capturedAt/);
  expect(() => store.recordHistoryEntries([seen, { ...seen, source: '' }])).toThrow(/source/);
  expect(rows()).toEqual([]);
});
