/*
 * Runs a script that stores matches without end, has its process killed several times over the
 * same data directory, and after each kill opens the store to see what is left. What the killed
 * runs reported gathers in one map across all runs, so damage that a later kill does to an earlier
 * match shows too.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { killedRun } from '../../../base/src/test-killed-run.ts';
import { Store } from '../store.ts';

const SCRIPT = new URL('./test-killed-ingest.ts', import.meta.url);
const KILLS = 4;

test('a killed process leaves every match whole or absent, and loses none that was stored', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-killed-'));
  const told = new Map<string, string>();
  for (let run = 0; run < KILLS; run++) {
    const stored = await killedRun(SCRIPT, dataDir, `${9107199254740993000n + BigInt(run) * 10_000n}`);
    // The script reports a match as unfinished and then as complete, so the later report replaces
    // the earlier one.
    for (const [id, status] of stored) told.set(id, status);

    const store = Store.open({ dataDir });
    const { driver } = store;
    expect(driver.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }]);
    expect(driver.prepare('PRAGMA foreign_key_check').all()).toEqual([]);
    const matches = driver
      .prepare<{ id: string; status: string; parts: string }>(
        `SELECT CAST(match_id AS TEXT) AS id, status, concat_ws(' ',
           (SELECT count(*) FROM match_players AS part WHERE part.match_id = matches.match_id),
           (SELECT count(*) FROM match_units AS part WHERE part.match_id = matches.match_id),
           (SELECT count(*) FROM match_equipment AS part WHERE part.match_id = matches.match_id),
           (SELECT count(*) FROM match_potentials AS part WHERE part.match_id = matches.match_id),
           (SELECT count(*) FROM draft_events AS part WHERE part.match_id = matches.match_id),
           (SELECT count(*) FROM rating_observations AS part WHERE part.match_id = matches.match_id),
           (SELECT count(*) FROM orphans AS part WHERE part.match_id = matches.match_id)
         ) AS parts
         FROM matches`,
      )
      .all();
    store.close();
    const found = new Map(matches.map(({ id, status }) => [id, status]));
    for (const { status, parts } of matches) {
      // The counts follow the order of the subqueries: two players, ten units and so on, with an
      // orphan only once the match is complete.
      expect(parts).toBe(`2 10 48 16 5 1 ${status === 'complete' ? 1 : 0}`);
    }
    // A lost match gives undefined and fails, and one reported as complete must be found complete.
    for (const [id, status] of told) {
      // The process may have been killed after storing a match and before writing so.
      expect([status, 'complete']).toContain(found.get(id));
    }
  }
  // Without this, runs killed before their first report would pass with nothing checked.
  expect(told.size).toBeGreaterThan(0);
  rmSync(dataDir, { recursive: true });
});
