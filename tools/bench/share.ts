// Measures sharing over a store that holds 100,000 matches: how long it holds up the main process, and what a bundle takes.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { memoryKeypair, type ShareContext, shareContext } from '../../src/main/share/context.ts';
import { createSharing } from '../../src/main/share/service.ts';
import type { Measurement } from './measurement.ts';

const MATCHES = 100_000;
const SHARED = 1_000;
/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 3;

interface Figures {
  ms: number;
  pause: number;
  peakMB: number;
}

export async function bench(): Promise<Measurement[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    alone('fill', dataDir);
    const choosing = alone('choose', dataDir);
    const exports = Array.from({ length: ROUNDS }, () => alone('export', dataDir));
    const best = (figure: keyof Figures) => Math.min(...exports.map((one) => one[figure]));
    const within = (work: string, measured: number, limit: number, unit: 'ms' | 'MB' = 'ms'): Measurement => {
      return { work, measured, unit, against: 'limit', reference: limit, bar: 1 };
    };
    return [
      within(
        '100,000 matches: the longest pause while they are looked through for sharing',
        choosing.pause,
        50,
      ),
      within('1,000 matches shared: the longest pause', best('pause'), 50),
      within('1,000 matches shared', best('ms'), 5000),
      within('1,000 matches shared, peak memory', best('peakMB'), 200, 'MB'),
    ];
  } finally {
    rmSync(dataDir, { recursive: true });
  }
}

/** In a process of its own: a process's peak memory begins with that of the one that started it. */
function alone(work: keyof typeof WORKS, dataDir: string): Figures {
  const script = fileURLToPath(import.meta.url);
  const { status, stdout, stderr } = spawnSync(process.execPath, [script, work, dataDir], {
    encoding: 'utf8',
  });
  if (status !== 0) throw new Error(stderr);
  return JSON.parse(stdout);
}

const WORKS = { fill, choose: chooseAll, export: exportNewest };

/** Loads what plays the matches only here: it takes memory. */
async function fill(dataDir: string): Promise<Figures> {
  const { fillStore } = await import('./full-store.ts');
  const { loadProtocol } = await import('../../src/main/pipeline/protocol.ts');
  return (await timed(() => fillStore(dataDir, loadProtocol(), MATCHES))).figures;
}

/** Leaves only the newest matches to be shared. */
async function chooseAll(dataDir: string): Promise<Figures> {
  const store = Store.open({ dataDir });
  const { chooser, now, serverClock } = contextOf(store);
  const { answer, figures } = await timed(() => chooser.choose({ now: now(), serverClock }));
  const { candidates } = answer;
  if (candidates.length < 0.9 * MATCHES) throw new Error(`only ${candidates.length} matches can be shared`);
  const oldest = candidates.at(-SHARED)!.playedAt;
  store.driver.prepare("UPDATE matches SET status = 'held' WHERE started_at < ?").run(oldest);
  store.close();
  return figures;
}

async function exportNewest(dataDir: string): Promise<Figures> {
  const store = Store.open({ dataDir });
  const sharing = createSharing(contextOf(store));
  const folder = join(dataDir, 'export');
  const { answer, figures } = await timed(() =>
    sharing.shareExport(join(folder, 'all.json'), { everything: true }),
  );
  if (answer.contributions < SHARED) throw new Error(`only ${answer.contributions} matches were shared`);
  store.close();
  rmSync(folder, { recursive: true });
  return figures;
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
): Promise<{ answer: Answer; figures: Figures }> {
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
  const peakMB = process.resourceUsage().maxRSS / 1024;
  return { answer, figures: { ms: performance.now() - start, pause, peakMB } };
}

if (import.meta.main) {
  const [work, dataDir] = process.argv.slice(2) as [keyof typeof WORKS, string];
  console.log(JSON.stringify(await WORKS[work](dataDir)));
}
