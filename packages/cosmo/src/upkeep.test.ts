// Deriving stored attempts again, and dropping the frames of old ones.
import type { PveAttempt } from '@orvane/engine';
import { expect, test } from 'vitest';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import { schema } from '../../engine/src/test-frames.ts';
import { COSMO_REVISION } from './attempt-row.ts';
import { changeDatabase, openTestStore } from './test-store.ts';

const { attempts } = recordAttempts(
  playAttempts([{ exStage: 2 }, { finish: 'gave-up' }, { raidGroup: 10544, finish: 'unfinished' }]),
);
const [first, gaveUp, unfinished] = attempts as [PveAttempt, PveAttempt, PveAttempt];
const NONE = { changed: 0, unchanged: 0, pruned: 0, failed: 0, noSchema: 0, remaining: 0 };
const schemaOf = (version: string | null) => (version === schema.schema_version ? schema : null);
const NEWER = { schema: schemaOf, revision: COSMO_REVISION + 1 };

test('what was stored is what its frames still say', () => {
  using at = openTestStore();
  const { store } = at;
  for (const attempt of attempts) {
    store.ingest(attempt);
    expect(store.attempt(attempt.battleUid)?.fight).toEqual(attempt.fight);
  }
  expect(store.rederive({ schema: schemaOf })).toEqual(NONE);
  expect(store.rederive(NEWER)).toEqual({ ...NONE, unchanged: 3 });
});

test('a row that an older build derived follows the newest derivation', () => {
  using at = openTestStore();
  const { store } = at;
  for (const attempt of attempts) store.ingest(attempt);
  const before = attempts.map(({ battleUid }) => store.attempt(battleUid));
  changeDatabase(
    store.databasePath,
    `UPDATE cosmo_attempts SET derived_revision = 1, outcome = 'ended', turns = 3 WHERE battle_uid = ${first.battleUid};
     UPDATE cosmo_attempts SET derived_revision = 1, other_ids = '{' WHERE battle_uid = ${gaveUp.battleUid};
     UPDATE cosmo_attempts SET derived_revision = 1, schema_version = 'lost' WHERE battle_uid = ${unfinished.battleUid};
     DELETE FROM cosmo_fights; DELETE FROM cosmo_fight_units;`,
  );
  expect(store.rederive({ schema: schemaOf, limit: 1 })).toEqual({
    ...NONE,
    changed: 1,
    noSchema: 1,
    remaining: 1,
  });
  expect(store.attempt(first.battleUid)).toEqual({ ...before[0], updatedAt: expect.any(String) });
  expect(store.rederive({ schema: schemaOf })).toEqual({ ...NONE, failed: 1, noSchema: 1 });
  expect(store.rederive({ schema: schemaOf })).toEqual({ ...NONE, noSchema: 1 });
  // Frames that have yet to be derived again stay.
  store.pruneFrames({ kind: 'keep-days', days: 1 });
  expect(store.frames(unfinished.battleUid)).not.toEqual([]);
});

test('frames are dropped by age and by number, and the attempts stay', () => {
  let now = 0;
  using at = openTestStore({ now: () => new Date(now).toISOString() });
  const { store } = at;
  for (const attempt of attempts) store.ingest(attempt);
  expect(store.pruneFrames()).toEqual({ attempts: 0, frames: 0 });
  now = Date.parse(store.attempt(first.battleUid)!.endedAt!) + 86_400_000;
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 })).toEqual({ attempts: 0, frames: 0 });
  now += 1;
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 })).toEqual({
    attempts: 1,
    frames: first.frames.length,
  });
  expect(store.pruneFrames({ kind: 'keep-count', count: 1 })).toEqual({
    attempts: 1,
    frames: gaveUp.frames.length,
  });
  expect(store.attempt(first.battleUid)).toMatchObject({
    frames: first.frames.length,
    framesPrunedAt: expect.any(String),
  });
  expect(store.health()).toMatchObject({ framesPruned: 2, frames: unfinished.frames.length });
  // An attempt without frames cannot be derived again.
  expect(store.rederive(NEWER)).toEqual({ ...NONE, pruned: 2, unchanged: 1 });
  // The last attempt is at the newer revision now, so only the newer build may drop its frames.
  now += 86_400_000;
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 })).toEqual({ attempts: 0, frames: 0 });
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 }, NEWER.revision)).toMatchObject({ attempts: 1 });
});

test('age counts from when an attempt was last seen, and from the newest one while the clock is years ahead', () => {
  let now = '2026-12-31T20:00:00.000Z';
  using at = openTestStore({ now: () => now });
  const { store } = at;
  const seen = ['2026-10-02T19:59:59Z', '2026-10-02T20:00:00Z', '2026-12-31T20:00:00Z'];
  seen.forEach((moment, number) => {
    const startedTicks = BigInt(Date.parse(moment) / 1000) * BigInt(unfinished.tsResolution);
    store.ingest({ ...unfinished, battleUid: `${number + 1}`, start: null, startedTicks });
  });
  const keptAt = (clock: string) => {
    now = clock;
    store.pruneFrames({ kind: 'keep-days', days: 90 });
    return seen.filter((_, number) => store.frames(`${number + 1}`).length > 0);
  };
  expect(keptAt('2031-12-31T20:00:00.000Z')).toEqual(seen.slice(1));
  expect(keptAt('2026-12-31T20:00:00.001Z')).toEqual(seen.slice(2));
});
