import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { serialize } from 'node:v8';
import { openDriver } from '@orvane/store';
import { expect, test } from 'vitest';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import { killedRun } from '../../base/src/test-killed-run.ts';
import { openTestStore } from './test-store.ts';

const SCRIPT = new URL('./test-killed-ingest.ts', import.meta.url);
const KILLS = 3;

test('a killed process leaves every attempt whole or absent, and loses none that was stored', async () => {
  using at = openTestStore();
  at.store.close();
  const [whole] = recordAttempts(playAttempts([{}])).attempts;
  const frames = whole!.frames.slice(0, 20);
  const file = join(at.dataDir, 'attempts');
  writeFileSync(file, serialize([{ ...whole, status: 'unfinished', end: null, frames }, whole]));
  const told = new Map<string, string>();
  for (let run = 0; run < KILLS; run++) {
    const firstUid = `${9107199254740993000n + BigInt(run) * 10_000n}`;
    for (const [uid, status] of await killedRun(SCRIPT, at.dataDir, file, firstUid)) told.set(uid, status);
    const database = openDriver(at.store.databasePath);
    expect(database.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }]);
    expect(database.prepare('PRAGMA foreign_key_check').all()).toEqual([]);
    const rows = database
      .prepare<{ uid: string; status: string; parts: string }>(
        `SELECT CAST(battle_uid AS TEXT) AS uid, status,
           (SELECT count(*) FROM cosmo_attempt_frames AS part WHERE part.battle_uid = attempt.battle_uid) || ' ' ||
           (SELECT count(*) FROM cosmo_attempt_units AS part WHERE part.battle_uid = attempt.battle_uid) || ' ' ||
           (SELECT count(*) FROM cosmo_fights AS part WHERE part.battle_uid = attempt.battle_uid) || ' ' ||
           (SELECT count(*) FROM cosmo_orphans AS part WHERE part.battle_uid = attempt.battle_uid) AS parts
         FROM cosmo_attempts AS attempt`,
      )
      .all();
    database.close();
    for (const { status, parts } of rows) {
      const { length } = whole!.frames;
      expect(parts).toBe(status === 'complete' ? `${length} ${whole!.end!.units.length} 1 1` : '20 0 1 0');
    }
    const found = new Map(rows.map(({ uid, status }) => [uid, status]));
    // The killed process may have stored its last attempt whole before it could tell.
    for (const [uid, status] of told) expect([status, 'complete']).toContain(found.get(uid));
  }
  expect(told.size).toBeGreaterThan(0);
});
