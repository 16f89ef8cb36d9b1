/*
 * Checks the week arithmetic and what the store does when the same rotation list, rating or orphan
 * is reported more than once. Most tests send one sighting, then vary one field at a time to show
 * which fields make it a new row and which only fill gaps. The results are read both from the
 * returned flag and from the tables themselves through the driver.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Store } from './store.ts';
import { memoryStore, rowsOf, sessionMatch } from './test-matches.ts';
import { containingWeek, isWeekStart } from './weeks.ts';

/**
 * Made anew before each test, so counts of rows and "first" insertions never depend on another
 * test.
 */
let store: Store;
beforeEach(() => {
  store = memoryStore();
});
const rows = (sql: string) => store.driver.prepare(sql).all();

// The boundary is inclusive: 19:00:00.000Z on a Sunday opens its own week, while one millisecond
// earlier still belongs to the week before. An offset is converted first, so 21:30+02:00 is 19:30Z
// and falls after the boundary. A time without a zone gives null.
test.each([
  ['2026-09-27T19:00:00.000Z', '2026-09-27T19:00:00.000Z'],
  ['2026-09-27T18:59:59.999Z', '2026-09-20T19:00:00.000Z'],
  ['2026-09-27T21:30:00+02:00', '2026-09-27T19:00:00.000Z'],
  ['2026-01-01T00:00:00z', '2025-12-28T19:00:00.000Z'],
  ['2026-09-27T19:00:00.000', null],
  ['someday 5Z', null],
])('%s lies in the week of %s', (at, week) => {
  expect(containingWeek(at)).toBe(week);
});

test('a week starts on Sunday at 19:00 UTC, in whatever zone that is written', () => {
  const starts = ['2026-09-27T19:00:00.000Z', '2026-09-27T21:00:00+02:00', '2026-09-27T19:00:00.001Z', ''];
  expect(starts.map(isWeekStart)).toEqual([true, true, false, false]);
});

describe('a rotation list', () => {
  const seen = {
    observedAt: '2026-09-23T18:00:00.000Z',
    entries: [
      { gameId: 1204, level: 1 },
      { gameId: 1102, level: 2 },
    ],
    serverPort: 9300,
  };
  const week = () => rows('SELECT entries, source FROM rotation_weeks')[0];

  test('seen live and in an import is one observation', () => {
    const first = store.recordRotationObservation({ ...seen, source: 'live-lobby' });
    expect(first).toEqual({ weekOf: '2026-09-20T19:00:00.000Z', inserted: true });
    // Only the source and the match differ, so this is the same observation. The first row keeps
    // its source and gains the match id. That id is beyond the integers a number holds exactly,
    // hence the string here and the bigint below.
    const again = { ...seen, source: 'import-lobby', matchId: '9107199254740993001' };
    expect(store.recordRotationObservation(again).inserted).toBe(false);
    expect(store.recordRotationObservation({ ...again, serverPort: 9301 }).inserted).toBe(true);
    expect(rows('SELECT source, match_id, server_port FROM rotation_observations')).toEqual([
      { source: 'live-lobby', match_id: 9107199254740993001n, server_port: 9300 },
      { source: 'import-lobby', match_id: 9107199254740993001n, server_port: 9301 },
    ]);
  });

  test('from the lobby replaces one from a match, and then stays', () => {
    // Plants a week known only from a match, with an empty list, for the lobby's list to replace.
    store.driver.exec(
      `INSERT INTO rotation_weeks VALUES ('2026-09-20T19:00:00.000Z', '[]', '', 'match-evidence')`,
    );
    store.recordRotationObservation({ ...seen, source: 'live-lobby' });
    // The input names game 1204 first; the stored text is sorted by game id, so 1102 leads.
    const entries = '[{"game_id":1102,"level":2},{"game_id":1204,"level":1}]';
    expect(week()).toEqual({ entries, source: 'live-lobby' });
    // An empty list differs from the first one, so it is recorded as a second observation, yet the
    // week keeps the list it has.
    store.recordRotationObservation({ ...seen, entries: [], source: 'live-lobby' });
    expect(week()).toEqual({ entries, source: 'live-lobby' });
    expect(rows('SELECT id FROM rotation_observations')).toHaveLength(2);
  });

  test('that changes has the matches of its week looked at anew before they are shared', () => {
    store.ingest(sessionMatch());
    // If no match were listed, both stamps would be undefined and the last expectation would fail,
    // so the test can't pass on an empty list.
    const stamp = () => store.matchesForSharing()[0]?.stamp;
    const before = stamp();
    store.recordRotationObservation({ ...seen, source: 'live-lobby' });
    expect(stamp()).not.toBe(before);
  });

  test('must have a time', () => {
    const undated = { ...seen, observedAt: 'yesterday', source: 'live-lobby' };
    expect(() => store.recordRotationObservation(undated)).toThrow(/must be a zoned ISO instant/);
  });
});

test('a rating is stored once, and later sightings add what was missing', () => {
  const seen = { rating: 2417, sourcePacket: 1673, sequence: 9n, observedAt: '2026-09-23T18:00:00.000Z' };
  expect(store.recordRatingObservation(seen).inserted).toBe(true);
  const again = { ...seen, matchId: '5', lobbyClientPort: 50_100, lobbyServerPort: 9300 };
  expect(store.recordRatingObservation(again).inserted).toBe(false);
  // Match 6 and port 1 come too late: the columns already hold 5 and 50100, and only nulls are
  // filled.
  store.recordRatingObservation({ ...again, matchId: '6', lobbyClientPort: 1 });
  expect(rows('SELECT match_id, lobby_client_port, lobby_server_port FROM rating_observations')).toEqual([
    { match_id: 5, lobby_client_port: 50_100, lobby_server_port: 9300 },
  ]);
  // Once the row is marked as written with a match, it no longer counts as seen, and the same
  // rating is inserted again.
  store.driver.exec('UPDATE rating_observations SET ingest_copy = 1');
  expect(store.recordRatingObservation(seen).inserted).toBe(true);

  const before = rowsOf(store, 'rating_observations');
  expect(() => store.recordRatingObservation({ ...seen, rating: 100_001 })).toThrow(/from 0 to 100000/);
  expect(() => store.recordRatingObservation({ ...seen, lobbyServerPort: 70_000 })).toThrow(
    'RatingObservationInput.lobbyServerPort must be an integer from 0 to 65535',
  );
  expect(rowsOf(store, 'rating_observations')).toEqual(before);
});

test('an orphan is recognised by its frame, or else by its reason and payload', () => {
  const frame = { packet_id: 612, sequence: '44', src: 'a', sport: 9310, dst: 'b', dport: 50_000 };
  const seen = { kind: 'orphan-end', reason: 'first', observedAt: '2026-09-23T18:00:00.000Z' };
  const inserted = (changes: object) => store.recordOrphan({ ...seen, ...changes }).inserted;
  expect(inserted({ payload: { source: 'live', ...frame } })).toBe(true);
  // Packet id, sequence and both endpoints agree, so the differing source and reason don't matter.
  expect(inserted({ payload: { source: 'import', ...frame }, reason: 'second' })).toBe(false);
  expect(inserted({ payload: { ...frame, dport: 50_001 } })).toBe(true);
  // Even the same frame counts anew at another time, since only orphans of equal time, kind and
  // match are compared.
  expect(inserted({ payload: frame, observedAt: '2026-09-23T18:00:01.000Z' })).toBe(true);
  expect(inserted({})).toBe(true);
  expect(inserted({})).toBe(false);
  // A payload of null is not the same as one left out, so this is a third case beside the two
  // calls above.
  expect(inserted({ payload: null })).toBe(true);
  expect(inserted({ reason: 'second' })).toBe(true);
});
