// Deriving stored attempts again, and dropping the frames of old ones.
import { type PveAttempt, serverTimeMs } from '@orvane/engine';
import { openDriver } from '@orvane/store';
import { expect, test } from 'vitest';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import { schema } from '../../engine/src/test-frames.ts';
import { COSMO_REVISION } from './attempt-row.ts';
import { openTestStore } from './test-store.ts';
import type { FrameRetention } from './types.ts';

const { attempts } = recordAttempts(
  playAttempts([{ exStage: 2 }, { finish: 'gave-up' }, { raidGroup: 10544, finish: 'unfinished' }]),
);
const [first, gaveUp, unfinished] = attempts as [PveAttempt, PveAttempt, PveAttempt];
const NONE = { changed: 0, unchanged: 0, pruned: 0, failed: 0, noSchema: 0, remaining: 0 };
const schemaOf = (version: string | null) => (version === schema.schema_version ? schema : null);
const NEWER = { schema: schemaOf, revision: COSMO_REVISION + 1 };

function change(databasePath: string, sql: string): void {
  const driver = openDriver(databasePath);
  driver.exec(sql);
  driver.close();
}

test('what was stored is what its frames still say', () => {
  using at = openTestStore();
  const { store } = at;
  for (const attempt of attempts) store.ingest(attempt);
  expect(store.rederive({ schema: schemaOf })).toEqual(NONE);
  expect(store.rederive(NEWER)).toEqual({ ...NONE, unchanged: 3 });
});

test('a row that an older build derived follows the newest derivation', () => {
  using at = openTestStore();
  const { store } = at;
  for (const attempt of attempts) store.ingest(attempt);
  const before = attempts.map(({ battleUid }) => store.attempt(battleUid));
  change(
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
  now = serverTimeMs(first.battleUid) + 86_400_000;
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 })).toEqual({ attempts: 0, frames: 0 });
  now += 1;
  expect(store.pruneFrames({ kind: 'keep-days', days: 1 })).toEqual({
    attempts: 1,
    frames: first.frames.length,
  });
  expect(store.pruneFrames({ kind: 'keep-days', days: Number.MAX_SAFE_INTEGER })).toMatchObject({
    attempts: 0,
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
  // Without its frames an attempt stays as it was derived.
  expect(store.rederive(NEWER)).toEqual({ ...NONE, pruned: 2, unchanged: 1 });
});

const NOW = '2026-12-31T20:00:00.000Z';

test.each<[string, FrameRetention, Record<string, { server?: string; clock: string }>]>([
  [
    'a clock that stood a day ahead once',
    { kind: 'keep-count', count: 2 },
    {
      ahead: { server: '2026-12-01T20:00:00Z', clock: '2026-12-31T20:00:00Z' },
      kept: { server: '2026-12-30T20:00:00Z', clock: '2026-12-30T20:00:00Z' },
      'also kept': { server: '2026-12-30T21:00:00Z', clock: '2026-12-30T21:00:00Z' },
    },
  ],
  [
    'a clock years behind',
    { kind: 'keep-days', days: 90 },
    {
      old: { server: '2026-10-02T19:59:59Z', clock: '2026-10-02T19:59:59Z' },
      kept: { server: '2026-12-30T20:00:00Z', clock: '2015-01-01T00:00:00Z' },
    },
  ],
  [
    'attempts without the time of the server',
    { kind: 'keep-days', days: 90 },
    { old: { clock: '2026-10-02T19:59:59Z' }, kept: { clock: '2026-12-30T20:00:00Z' } },
  ],
  [
    'a clock that stands years ahead now',
    { kind: 'keep-days', days: 90 },
    {
      old: { server: '2023-10-02T19:59:59Z', clock: '2023-10-02T19:59:59Z' },
      kept: { server: '2023-12-31T20:00:00Z', clock: '2023-12-31T20:00:00Z' },
    },
  ],
])('old is what the server of the game calls old: %s', (_, retention, played) => {
  using at = openTestStore({ now: () => NOW });
  const { store } = at;
  const uids = Object.entries(played).map(([name, { server, clock }], number) => {
    const second = server === undefined ? 0n : BigInt(Date.parse(server) / 1000);
    const battleUid = `${(second << 32n) + BigInt(number + 1)}`;
    const startedTicks = BigInt(Date.parse(clock) / 1000) * BigInt(unfinished.tsResolution);
    store.ingest({ ...unfinished, battleUid, start: null, startedTicks });
    return [name, battleUid] as const;
  });
  store.pruneFrames(retention);
  const kept = uids.filter(([, uid]) => store.frames(uid).length > 0).map(([name]) => name);
  expect(kept).toEqual(Object.keys(played).filter((name) => name.includes('kept')));
});
