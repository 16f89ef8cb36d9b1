// Measures sharing over a store that holds 100,000 matches: how long it holds up the main process, and what a bundle takes.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { memoryKeypair, type ShareContext, shareContext } from '../../src/main/share/context.ts';
import { createSharing } from '../../src/main/share/service.ts';
import { fillStore } from './full-store.ts';
import type { Measurement } from './measurement.ts';

const MATCHES = 100_000;
const SHARED = 1_000;
/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 3;

interface Export {
  ms: number;
  pause: number;
  peakMB: number;
}

export async function bench(): Promise<Measurement[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    fillStore(dataDir, loadProtocol(), MATCHES);
    const choosing = await choose(dataDir);
    const exports = Array.from({ length: ROUNDS }, () => exportAlone(dataDir));
    const best = (figure: keyof Export) => Math.min(...exports.map((one) => one[figure]));
    const within = (work: string, measured: number, limit: number, unit: 'ms' | 'MB' = 'ms'): Measurement => {
      return { work, measured, unit, against: 'limit', reference: limit, bar: 1 };
    };
    return [
      within('100,000 matches: the longest pause while they are looked through for sharing', choosing, 50),
      within('1,000 matches shared: the longest pause', best('pause'), 50),
      within('1,000 matches shared', best('ms'), 5000),
      within('1,000 matches shared, peak memory', best('peakMB'), 200, 'MB'),
    ];
  } finally {
    rmSync(dataDir, { recursive: true });
  }
}

/** Leaves only the newest matches to be shared. */
async function choose(dataDir: string): Promise<number> {
  const store = Store.open({ dataDir });
  const { chooser, now, serverClock } = contextOf(store);
  const { answer, pause } = await timed(() => chooser.choose({ now: now(), serverClock }));
  const { candidates } = answer;
  if (candidates.length < 0.9 * MATCHES) throw new Error(`only ${candidates.length} matches can be shared`);
  const oldest = candidates.at(-SHARED)!.playedAt;
  store.driver.prepare("UPDATE matches SET status = 'held' WHERE started_at < ?").run(oldest);
  store.close();
  return pause;
}

/** In a process of its own: peak memory counts from a process's start. */
function exportAlone(dataDir: string): Export {
  const script = fileURLToPath(import.meta.url);
  const { status, stdout, stderr } = spawnSync(process.execPath, [script, dataDir], { encoding: 'utf8' });
  if (status !== 0) throw new Error(stderr);
  return JSON.parse(stdout);
}

function contextOf(store: Store): ShareContext<Store> {
  const log = () => undefined;
  // The season that fills the store is played in the future.
  const now = () => new Date('2100-01-01');
  return shareContext({ ...memoryKeypair(), store, appVersion: '0.1.0', clientBuild: null, log, now });
}

/** How long the work takes, and how long it keeps this thread from anything else: other programs don't count for that. */
async function timed<Answer>(
  work: () => Answer | Promise<Answer>,
): Promise<{ answer: Answer; ms: number; pause: number }> {
  const used = () => {
    const { user, system } = process.threadCpuUsage();
    return (user + system) / 1000;
  };
  let last = used();
  let pause = 0;
  const watch = setInterval(() => {
    const now = used();
    pause = Math.max(pause, now - last);
    last = now;
  }, 1);
  const start = performance.now();
  const answer = await work();
  clearInterval(watch);
  return { answer, ms: performance.now() - start, pause };
}

if (import.meta.main) {
  const dataDir = process.argv[2]!;
  const store = Store.open({ dataDir });
  const sharing = createSharing(contextOf(store));
  const path = join(dataDir, 'export', 'all.json');
  const { answer, ms, pause } = await timed(() => sharing.shareExport(path, { everything: true }));
  if (answer.contributions < SHARED) throw new Error(`only ${answer.contributions} matches were shared`);
  store.close();
  rmSync(join(dataDir, 'export'), { recursive: true });
  console.log(JSON.stringify({ ms, pause, peakMB: process.resourceUsage().maxRSS / 1024 }));
}
