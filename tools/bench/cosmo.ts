// Measures a store that holds 10,000 boss attempts with all their frames: what the page asks for, recording an attempt,
// and the steps of the background pass that derives stored attempts again.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CosmoStore } from '@orvane/cosmo';
import { openDriver } from '@orvane/store';
import { COSMO_REVISION } from '../../packages/cosmo/src/attempt-row.ts';
import { NO_LOCAL_LOG } from '../../src/main/cosmo/log.ts';
import { startCosmoRederive } from '../../src/main/cosmo/rederive-pass.ts';
import { CosmoSource } from '../../src/main/cosmo/source.ts';
import { Rng } from '../../src/main/fixture/rng.ts';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { raids } from '../gamedata/world.ts';
import { playAttempts, type RecordedAttempts, recordAttempts } from '../traffic/attempts.ts';
import type { AttemptPlan } from '../traffic/types.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const ATTEMPTS = 10_000;
const PLAYED = 100;
/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 30;
/** A shorter wait goes unnoticed. */
const NOTICED_MS = 150;
/** How many turns of the background pass each round looks at. */
const TURNS = 30;

export async function bench(): Promise<Measurement[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    return await measure(dataDir);
  } finally {
    rmSync(dataDir, { recursive: true });
  }
}

async function measure(dataDir: string): Promise<Measurement[]> {
  const random = new Rng(1);
  const plans = Array.from(
    { length: PLAYED + ROUNDS },
    (): AttemptPlan => ({
      raidGroup: random.pick(raids).group,
      step: random.int(1, 3),
      exStage: random.int(0, 4),
      finish: random.chance(0.1) ? 'gave-up' : 'battle',
    }),
  );
  const { attempts, infos } = recordAttempts(playAttempts(plans, { generation: 3 }));
  const added = attempts.splice(PLAYED);
  fill(dataDir, { attempts, infos, orphans: [] });

  const best = new Map<string, number>();
  const time = (work: string, run: () => void) => {
    const start = performance.now();
    run();
    best.set(work, Math.min(best.get(work) ?? Infinity, performance.now() - start));
  };
  for (const attempt of added) {
    // Each round opens the store anew, so that memory holds nothing of the last one.
    const source = openSource(dataDir);
    time('bosses', () => source.bosses());
    time('page', () => source.attempts());
    time('page of a boss', () => source.attempts({ raidGroup: raids[0]!.group }));
    time('record', () => source.sink.attempt(attempt));
    source.close();
  }
  const within = (name: string, measured: number) =>
    withinLimit(`10,000 attempts: ${name}`, measured, NOTICED_MS);
  return [
    within('the bosses', best.get('bosses')!),
    within('a page of all attempts', best.get('page')!),
    within('a page of one boss', best.get('page of a boss')!),
    within('recording one', best.get('record')!),
    within('the longest turn of the background pass', await longestTurn(dataDir)),
  ];
}

function openSource(dataDir: string): CosmoSource {
  const store = CosmoStore.open({ dataDir, identityKey: new Uint8Array(32), defaults: { recording: true } });
  const opened = { store, failure: null };
  return new CosmoSource({
    opened,
    reopen: () => opened,
    log: NO_LOCAL_LOG,
    dataDir,
    drift: () => false,
    raids: null,
  });
}

/** Stores what was played, and copies it to earlier dates under other battle uids until there is enough of it. */
function fill(dataDir: string, { attempts, infos }: RecordedAttempts): void {
  const store = CosmoStore.open({ dataDir, identityKey: new Uint8Array(32) });
  for (const attempt of attempts) store.ingest(attempt);
  for (const info of infos) store.ingestInfo(info);
  store.close();
  const driver = openDriver(store.databasePath);
  driver.exec('PRAGMA synchronous = OFF');
  const earlier = (column: string) => `strftime('%Y-%m-%dT%H:%M:%fZ', ${column}, '-' || copy || ' days')`;
  const changes: Record<string, string> = {
    id: 'id + copy * 100000',
    info_id: 'info_id + copy * 100000',
    battle_uid: 'battle_uid - copy * 1000000000',
    requested_at: earlier('requested_at'),
    started_at: earlier('started_at'),
    ended_at: earlier('ended_at'),
    observed_at: earlier('observed_at'),
    content_hash: "content_hash || ' ' || copy",
  };
  const tables = [
    'attempts',
    'attempt_frames',
    'attempt_units',
    'records',
    'fights',
    'fight_units',
    'info',
    'info_records',
  ];
  driver.transaction(() => {
    for (const table of tables.map((name) => `cosmo_${name}`)) {
      const columns = driver
        .prepare<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
        .all();
      driver.exec(
        `CREATE TEMP TABLE original_${table} AS SELECT * FROM ${table};
         WITH RECURSIVE copies(copy) AS (SELECT 1 UNION ALL SELECT copy + 1 FROM copies WHERE copy < ${ATTEMPTS / PLAYED - 1})
         INSERT INTO ${table} SELECT ${columns.map(({ name }) => changes[name] ?? name).join(', ')}
         FROM copies, original_${table}`,
      );
    }
  });
  driver.close();
}

/** Each round derives the same oldest attempts again, and every one of them differs from what the copies tell. */
async function longestTurn(dataDir: string): Promise<number> {
  const source = openSource(dataDir);
  const { schemas } = loadProtocol();
  // Work in the background keeps no process alive.
  const alive = setInterval(() => {}, 1000);
  const longest: number[] = [];
  for (let round = 1; round <= ROUNDS; round++) {
    const turns: number[] = [];
    const measured: Parameters<typeof startCosmoRederive>[0]['source'] = {
      applyRetention: () => source.applyRetention(),
      rederive(options) {
        const start = performance.now();
        const result = source.rederive(options);
        turns.push(performance.now() - start);
        return result && { ...result, remaining: turns.length < TURNS ? result.remaining : 0 };
      },
    };
    const { changed, unchanged, failed } = await startCosmoRederive({
      source: measured,
      schemas,
      log: NO_LOCAL_LOG,
      revision: COSMO_REVISION + round,
    }).done;
    if (failed > 0 || changed + unchanged < TURNS) throw new Error(`${failed} attempts failed`);
    longest.push(Math.max(...turns));
  }
  clearInterval(alive);
  source.close();
  return Math.min(...longest);
}
