import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { serialize } from 'node:v8';
import { expect, test } from 'vitest';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import { killedRun } from '../../base/src/test-killed-run.ts';
import { openTestStore } from './test-store.ts';

const SCRIPT = new URL('./test-killed-ingest.ts', import.meta.url);
const KILLS = Number(process.env.INGEST_KILLS ?? 3);

test('a killed process leaves every attempt whole or absent, and loses none that was stored', async () => {
  using at = openTestStore({ identityKey: new Uint8Array(32) });
  at.store.close();
  const [whole] = recordAttempts(playAttempts([{}])).attempts;
  const frames = whole!.frames.slice(0, 20);
  const file = join(at.dataDir, 'attempts');
  writeFileSync(file, serialize([{ ...whole, status: 'unfinished', end: null, frames }, whole]));
  const shell = (sql: string) =>
    execFileSync('sqlite3', [at.store.databasePath, sql], { encoding: 'utf8' }).trim().split('\n');
  const told = new Map<string, string>();
  for (let run = 0; run < KILLS; run++) {
    const firstUid = `${9107199254740993000n + BigInt(run) * 10_000n}`;
    for (const [uid, status] of await killedRun(SCRIPT, at.dataDir, file, firstUid)) told.set(uid, status);
    expect(shell('PRAGMA integrity_check; PRAGMA foreign_key_check')).toEqual(['ok']);
    const rows = shell(
      `SELECT battle_uid, status, 
         (SELECT count(*) FROM cosmo_attempt_frames AS part WHERE part.battle_uid = attempt.battle_uid) || ' ' ||
         (SELECT count(*) FROM cosmo_attempt_units AS part WHERE part.battle_uid = attempt.battle_uid) || ' ' ||
         (SELECT count(*) FROM cosmo_fights AS part WHERE part.battle_uid = attempt.battle_uid) || ' ' ||
         (SELECT count(*) FROM cosmo_orphans AS part WHERE part.battle_uid = attempt.battle_uid)
       FROM cosmo_attempts AS attempt`,
    ).map((row) => row.split('|') as [string, string, string]);
    for (const [, status, parts] of rows) {
      const { length } = whole!.frames;
      expect(parts).toBe(status === 'complete' ? `${length} ${whole!.end!.units.length} 1 1` : '20 0 1 0');
    }
    const found = new Map(rows.map(([uid, status]) => [uid, status]));
    // The last attempt may have got one step further than it could tell.
    for (const [uid, status] of told) expect([status, 'complete']).toContain(found.get(uid));
  }
  expect(told.size).toBeGreaterThan(0);
}, 240_000);
