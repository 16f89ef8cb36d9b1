// Measures uploads from a store that holds 100,000 matches: how long they hold up the main process, and what a bundle takes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import type { Log } from '../../src/main/log/json-lines.ts';
import { installKeypair, shareContext } from '../../src/main/share/context.ts';
import { sharePreview } from '../../src/main/share/preview.ts';
import { Uploader } from '../../src/main/share/uploader.ts';
import { startIntake } from '../intake/service.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const MATCHES = 100_000;
const NEWEST = 1_000;
const DECADES_MS = 50 * 365 * 24 * 60 * 60 * 1000;
/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 3;

interface Figures {
  ms: number;
  pause: number;
  /** At most, beyond what the process had before. */
  tookMB: number;
}

export async function bench(): Promise<Measurement[]> {
  const top = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const dataDir = join(top, 'data');
  // It works in this process, and what is measured in others.
  const { origin, close } = await startIntake(join(top, 'intake'));
  const rounds = async (work: keyof typeof WORKS) => {
    const figures: Figures[] = [];
    while (figures.length < ROUNDS) figures.push(await alone(work, dataDir, origin));
    return (figure: keyof Figures) => Math.min(...figures.map((one) => one[figure]));
  };
  try {
    await alone('fill', dataDir, origin);
    const preview = await alone('preview', dataDir, origin);
    const first = await alone('upload', dataDir, origin);
    const next = await rounds('upload');
    const newest = await rounds('uploadNewest');
    const all = '100,000 matches';
    return [
      withinLimit(`${all}: the first answer about what can be shared`, preview.ms, 2000),
      withinLimit(`${all}: the longest pause while all are read and three bundles uploaded`, first.pause, 50),
      withinLimit(`${all}: the longest pause while the next three bundles are uploaded`, next('pause'), 50),
      withinLimit('1,000 matches bundled for upload', newest('ms'), 5000),
      withinLimit('1,000 matches uploaded: the longest pause', newest('pause'), 50),
      withinLimit('1,000 matches uploaded: the memory it takes', newest('tookMB'), 200, 'MB'),
    ];
  } finally {
    await close();
    rmSync(top, { recursive: true });
  }
}

/** In a process of its own: a process's peak memory begins with that of the one that started it. */
async function alone(work: keyof typeof WORKS, dataDir: string, origin: string): Promise<Figures> {
  const script = fileURLToPath(import.meta.url);
  const child = spawn(process.execPath, [script, work, dataDir, origin], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'close')]);
  if (code !== 0) throw new Error(`The benchmark of "${work}" failed`);
  return JSON.parse(output);
}

const WORKS = { fill, preview, upload, uploadNewest };

/** Loads what plays the matches only here: it takes memory. */
async function fill(dataDir: string): Promise<Figures> {
  const { fillStore } = await import('./full-store.ts');
  const { loadProtocol } = await import('../../src/main/pipeline/protocol.ts');
  const { figures } = await timed(() => fillStore(dataDir, loadProtocol(), MATCHES));
  const store = Store.open({ dataDir });
  const slices = store.driver
    .prepare<{ path: string; bytes: number }>('SELECT DISTINCT path, bytes FROM evidence_files')
    .all();
  mkdirSync(join(dataDir, 'evidence'), { recursive: true });
  // Only their size and their digest are asked for.
  for (const { path, bytes } of slices) writeFileSync(join(dataDir, path), new Uint8Array(bytes));
  // The next write waits until the disk has all of this.
  store.setSetting('filled', 'yes');
  store.close();
  return figures;
}

async function preview(dataDir: string): Promise<Figures> {
  const store = Store.open({ dataDir });
  const { answer, figures } = await timed(() => sharePreview(contextOf(store)));
  if (answer.qualifying < 0.9 * MATCHES) throw new Error(`only ${answer.qualifying} matches can be shared`);
  // It goes on reading the matches for the next answer.
  return figures;
}

async function upload(dataDir: string, origin: string): Promise<Figures> {
  const store = Store.open({ dataDir });
  const { answer, figures } = await timed(() => uploaderOf(store, origin).run('manual'));
  if (answer.state !== 'idle' || !answer.progress?.matchesSent) throw new Error(JSON.stringify(answer));
  store.close();
  return figures;
}

/** Leaves only the newest matches to be uploaded. */
async function uploadNewest(dataDir: string, origin: string): Promise<Figures> {
  const store = Store.open({ dataDir });
  store.driver.exec(`DELETE FROM uploaded_contributions;
    UPDATE matches SET status = 'held' WHERE status = 'complete' AND match_id NOT IN (
      SELECT match_id FROM matches WHERE status = 'complete' ORDER BY started_at DESC LIMIT ${NEWEST})`);
  const sent = store.shareTotals().uploads.matches;
  let ms = 0;
  let since = 0;
  const log: Log = (_, event) => {
    if (event === 'upload.staged') ms += performance.now() - since;
  };
  const uploader = uploaderOf(store, origin, log);
  // It tells how far it is before each bundle: neither the choice nor the service's time counts.
  uploader.subscribe(() => {
    since = performance.now();
  });
  const { answer, figures } = await timed(() => uploader.run('manual'));
  if (answer.sent.matches - sent !== NEWEST) throw new Error(JSON.stringify(answer));
  store.close();
  return { ...figures, ms };
}

function uploaderOf(store: Store, origin: string, log?: Log): Uploader {
  const share = contextOf(store, log);
  return new Uploader({ share, origin, sharing: () => true, onMatchesStored: () => () => {} });
}

function contextOf(store: Store, log: Log = () => undefined) {
  // The season that fills the store is played in the future.
  const now = () => new Date(Date.now() + DECADES_MS);
  return shareContext({
    ...installKeypair(store),
    store,
    appVersion: '0.1.0',
    clientBuild: null,
    log,
    now,
  });
}

/** How long the work takes, and how long at most nothing else got its turn, be it for work or for the disk. */
async function timed<Answer>(
  work: () => Answer | Promise<Answer>,
): Promise<{ answer: Answer; figures: Figures }> {
  let last = ownTime();
  let pause = 0;
  const watch = setInterval(() => {
    const now = ownTime();
    pause = Math.max(pause, now - last);
    last = now;
  }, 1);
  const peakMB = () => process.resourceUsage().maxRSS / 1024;
  const before = peakMB();
  const start = performance.now();
  const answer = await work();
  const ms = performance.now() - start;
  clearInterval(watch);
  return { answer, figures: { ms, pause, tookMB: peakMB() - before } };
}

/** The time, without what this thread has spent waiting for a processor that other programs had. Linux tells it. */
function ownTime(): number {
  const now = performance.now();
  try {
    const [, waited] = readFileSync('/proc/self/schedstat', 'utf8').split(' ');
    return now - Number(waited) / 1e6;
  } catch {
    return now;
  }
}

if (import.meta.main) {
  const [work, dataDir, origin] = process.argv.slice(2) as [keyof typeof WORKS, string, string];
  process.stdout.write(JSON.stringify(await WORKS[work](dataDir, origin)), () => process.exit());
}
