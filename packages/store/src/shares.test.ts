/*
 * Checks the share log and the digests kept for each match, for exported files as well as uploads.
 * Records go in through the store's methods and are read back through its lists, totals and digest
 * maps. Refused input is followed by a look at what is stored, to show that nothing was left
 * behind.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { ShareRecordInput } from './shares.ts';
import type { Store } from './store.ts';
import { memoryStore, rowsOf } from './test-matches.ts';

let store: Store;
// A new store for each test lets the tests rely on row ids that start at 1.
beforeEach(() => {
  store = memoryStore({ now: () => 'now' });
});

/**
 * One id has leading zeros and the other is a number; both come back as plain decimal texts, '7'
 * and '12'.
 */
const share: ShareRecordInput = { bundleVersion: 1, schemaVersion: 2, matchIds: ['007', 12] };
const digest = (letter: string) => letter.repeat(64);
const tables = () => rowsOf(store, 'share_log', 'shared_contributions', 'uploaded_contributions');

test('a share is recorded with the matches it carried', () => {
  expect(store.recordShare(share)).toEqual({
    id: 1,
    exportedAt: 'now',
    destination: null,
    bundleVersion: 1,
    schemaVersion: 2,
    contributions: 2,
    matchIds: ['7', '12'],
    bytes: null,
    bundleSha256: null,
    publicKey: null,
    appVersion: null,
    note: null,
  });
  // Null means 0 contributions, while leaving the field out, as above, counts the two match ids.
  expect(store.recordShare({ ...share, contributions: null, exportedAt: 'before' }).contributions).toBe(0);
  // A limit of 0 falls back to the default instead of giving no rows. Times are compared as texts
  // in descending order, so 'now' comes ahead of 'before' although its row is older.
  expect(store.listShares({ limit: 0 }).map(({ id }) => id)).toEqual([1, 2]);
  expect(store.listShares({ limit: 1 })).toHaveLength(1);
});

test.each<[Partial<ShareRecordInput>, string]>([
  [{ bundleVersion: 0 }, 'ShareRecordInput.bundleVersion must be a positive integer'],
  [{ contributions: -1 }, 'ShareRecordInput.contributions must be a non-negative integer'],
  [{ bytes: 1.5 }, 'ShareRecordInput.bytes must be a non-negative integer'],
  [{ matchIds: ['1', 'abc'] }, 'ShareRecordInput.matchIds contains a non-id value: "abc"'],
  [{ matchIds: [0] }, 'ShareRecordInput.matchIds contains a non-id value: 0'],
])('a share with %o is refused', (changes, message) => {
  expect(() => store.recordShare({ ...share, ...changes })).toThrow(message);
  // All values are checked ahead of the insert, so a refusal leaves the three tables empty.
  expect(tables()).toEqual([[], [], []]);
});

test('the digests of exported files are remembered by match', () => {
  const { id } = store.recordShare(share);
  const digests = new Map<string | number, string>([
    ['007', digest('a')],
    [12, digest('b')],
  ]);
  expect(store.recordSharedContributions({ digests, shareId: id })).toBe(2);
  // '7' and '007' are the same integer key, so this digest replaces the first one. A null share id
  // is accepted.
  store.recordSharedContributions({ digests: new Map([['7', digest('c')]]), shareId: null });
  expect(store.sharedDigests()).toEqual(
    new Map([
      ['7', digest('c')],
      ['12', digest('b')],
    ]),
  );
  const bad = new Map([
    ['1', digest('d')],
    ['2', 'short'],
  ]);
  // Every digest is checked before the single statement runs, so the valid one for match 1 is not
  // stored either.
  expect(() => store.recordSharedContributions({ digests: bad, shareId: id })).toThrow(
    'SharedContributionsInput.digests[2] must be 64 lowercase hex digits',
  );
  expect(store.sharedDigests().size).toBe(2);
});

describe('an upload', () => {
  const upload = { bundleSha256: digest('e'), uploadedAt: 'then', share };

  test('has one row however often it is confirmed, and the newest digests', () => {
    store.recordUnconfirmedUpload({ bundleSha256: digest('e'), at: 'earlier', share });
    // Looks only for a confirmed row, so the unconfirmed one does not stop it from adding row 2.
    const first = store.recordUpload({ ...upload, digests: new Map([['7', digest('a')]]) });
    expect(first).toMatchObject({ id: 2, note: 'upload', exportedAt: 'then', bundleSha256: digest('e') });
    // The second confirmation returns the existing row but still replaces the digest of match 7.
    expect(store.recordUpload({ ...upload, digests: new Map([['7', digest('b')]]) })).toEqual(first);
    // Here either note will do and the lowest id wins, which gives row 1 and adds nothing.
    expect(store.recordUnconfirmedUpload({ bundleSha256: digest('e'), at: 'later', share }).id).toBe(1);
    expect(store.uploadedDigests()).toEqual(new Map([['7', digest('b')]]));

    // Rows with an upload note are left out, so only the plain share recorded next adds its match.
    expect(store.loggedShareMatchIds()).toEqual(new Set());
    store.recordShare({ ...share, matchIds: ['9'] });
    expect(store.loggedShareMatchIds()).toEqual(new Set(['9']));
    // The unconfirmed row counts neither as an export nor as an upload. The 2 upload matches are
    // the contributions of the confirmed row, not the number of digests.
    expect(store.shareTotals()).toEqual({
      exports: { files: 1, matches: 1 },
      uploads: { bundles: 1, matches: 2, lastAt: 'then' },
    });
  });

  test('with anything wrong in it leaves no row', () => {
    const digests = new Map([['7', digest('a')]]);
    // The cast gets a number past the type: upload digests take only texts as keys, unlike those
    // of exported files.
    const integerKey = new Map([[7, digest('a')]]) as unknown as Map<string, string>;
    expect(() => store.recordUpload({ ...upload, digests: integerKey })).toThrow(/non-id key: 7/);
    expect(() => store.recordUpload({ ...upload, digests, bundleSha256: digest('E') })).toThrow(
      /bundleSha256/,
    );
    // This version is only checked by recordShare, inside the transaction and before any row is
    // written.
    expect(() => store.recordUpload({ ...upload, digests, share: { ...share, bundleVersion: 0 } })).toThrow(
      /bundleVersion/,
    );
    expect(tables()).toEqual([[], [], []]);
    // An empty log yields no groups at all, so the zeros and the null come from the fallbacks in
    // shareTotals.
    expect(store.shareTotals()).toEqual({
      exports: { files: 0, matches: 0 },
      uploads: { bundles: 0, matches: 0, lastAt: null },
    });
  });
});
