import { dumpsJson } from '@orvane/engine';
import { expect, test } from 'vitest';
import { insertRow } from '../insert-row.ts';
import { normalize } from '../make-record.ts';
import { Store } from '../store.ts';
import { MATCH_PLAN, type MatchPlan, memoryStore, sessionMatch, TEST_IDENTITY_KEY } from '../test-matches.ts';
import { parseExact } from './conflicts.ts';

/** Records a copy of the stored match as a conflict, as older versions did for every other content hash. */
function contradict(store: Store, changes: Partial<MatchPlan>): void {
  const incoming = sessionMatch(changes);
  const stored = store.driver
    .prepare('SELECT status, content_hash FROM matches WHERE match_id = ?')
    .get(incoming.matchId);
  store.driver.prepare('UPDATE matches SET conflict = 1 WHERE match_id = ?').run(incoming.matchId);
  insertRow(store.driver, 'orphans', {
    kind: 'conflict',
    match_id: incoming.matchId,
    reason: 'content-hash-conflict',
    observed_at: '',
    content_hash: normalize(incoming.decoded, TEST_IDENTITY_KEY).content_hash,
    payload: dumpsJson({ stored, incoming }),
  });
}

test('conflicts that only come from what a copy missed are cleared, once for each database', () => {
  const store = memoryStore();
  const matches = ['1', '2', '3', '4'].map((id) => `910719925474099400${id}`);
  for (const matchId of matches) store.ingest(sessionMatch({ matchId, winner: 'Bteam' }));
  const [explained, standing, mixed, bare] = matches as [string, string, string, string];
  const missedEnd = { status: 'unfinished', winner: null } as const;
  contradict(store, { matchId: explained, ...missedEnd });
  contradict(store, { matchId: explained, selfTeam: null, winner: 'Bteam' });
  contradict(store, { matchId: standing, winner: 'Ateam' });
  contradict(store, { matchId: mixed, ...missedEnd });
  contradict(store, { matchId: mixed, winner: 'Ateam' });
  store.driver.prepare('UPDATE matches SET conflict = 1 WHERE match_id = ?').run(bare);

  const { driver } = store;
  const flagged = () =>
    driver
      .prepare<{ id: string }>('SELECT CAST(match_id AS TEXT) AS id FROM matches WHERE conflict = 1')
      .all();
  const reopen = () => Store.open({ dataDir: store.dataDir, driver, identityKey: TEST_IDENTITY_KEY });
  reopen();
  expect(flagged()).toHaveLength(4);
  driver.exec("DELETE FROM settings WHERE key = 'conflict_visibility_repair'");
  expect(reopen().getSetting('conflict_visibility_repair')).toBe(`{"cleared":["${explained}"]}`);
  expect(flagged()).toEqual([standing, mixed, bare].map((id) => ({ id })));
});

test("after the player's side is corrected, the match stays in conflict with other copies", () => {
  const store = memoryStore();
  store.ingest(sessionMatch({ selfAttribution: 'known-uid' }));
  contradict(store, { winner: 'Bteam' });
  expect(store.ingest(sessionMatch({ selfTeam: 'Bteam' })).status).toBe('updated');
  expect(store.driver.prepare('SELECT conflict FROM matches').get()).toEqual({ conflict: 1 });
});

test('large integers in stored documents keep every digit', () => {
  const text = `{"id": ${MATCH_PLAN.matchId}, "low": -9223372036854775808, "small": 5, "real": 1.5e300}`;
  expect(parseExact(text)).toEqual({
    id: BigInt(MATCH_PLAN.matchId),
    low: -(2n ** 63n),
    small: 5,
    real: 1.5e300,
  });
});
