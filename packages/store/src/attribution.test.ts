import { expect, test } from 'vitest';
import { rememberVerifiedSelfUid } from './attribution.ts';
import type { StoreContext } from './context.ts';
import { MATCH_PLAN, memoryStore, sessionMatch } from './test-matches.ts';

test('only verify requests prove a uid of the collecting player', () => {
  const store = memoryStore();
  store.ingest(sessionMatch({ selfAttribution: 'known-uid' }));
  store.setSetting('verified_self_uids', '["12","012","0","x",7]');
  expect(store.knownSelfUids()).toEqual(['12']);
  const context = { driver: store.driver } as StoreContext;
  rememberVerifiedSelfUid(context, 9n);
  rememberVerifiedSelfUid(context, 12n);
  expect(store.getSetting('verified_self_uids')).toBe('["9","12"]');
  store.ingest(sessionMatch({ matchId: '2', selfAttribution: 'verify' }));
  expect(store.knownSelfUids()).toEqual(['9', '12', MATCH_PLAN.players.Ateam.uid.toString()]);
});

test('in matches stored before `self_attribution`, the player was found by a verify request', () => {
  const store = memoryStore();
  store.ingest(sessionMatch({ selfAttribution: 'known-uid' }));
  store.driver.exec('UPDATE matches SET self_attribution = NULL');
  expect(store.knownSelfUids()).toEqual([MATCH_PLAN.players.Ateam.uid.toString()]);
});
