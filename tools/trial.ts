// Runs the whole system once as it is, and ends with a failure when a part of it fails: the application records a match
// from the network and quits, opens the same folder again, and shows every screen in accented English.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { CaptureStatus } from '@orvane/shared';
import { Store } from '@orvane/store';
import { openApplication } from './opened-application.ts';
import { hearingOnlyThis } from './traffic/deaf-dumpcap.ts';
import { playEvening } from './traffic/evening.ts';
import { playLive } from './traffic/live.ts';

const APPLICATION = fileURLToPath(new URL('../src/main/main.ts', import.meta.url));
const RECORDED_WITHIN_MS = 30_000;

/** Opens the application on a folder, plays a match on this computer's own network and closes the window. */
async function recordMatch(dataDir: string): Promise<void> {
  const { window, close } = await openApplication(dataDir);
  const { page } = window;
  const { state, lastError } = (await page.evaluate("orvane.capture.start('lo')")) as CaptureStatus;
  if (state !== 'capturing') throw new Error(`The capture is ${state}: ${lastError?.text}`);
  const counted = (name: string, least: number) => async () =>
    (await page.evaluate(`orvane.capture.status().then(({ counters }) => counters.${name} >= ${least})`)) ===
    true;
  await until('the capture hears the network', counted('bytes', 1));
  const played = playEvening({ start: Date.now(), activities: [{ kind: 'match' }] });
  await playLive(played);
  await until('the whole match is read', counted('frames', played.frames.length));
  await close();
  const store = Store.open({ dataDir });
  const stored = store.listMatches().map(({ matchId }) => matchId);
  store.close();
  if (!stored.includes(String(played.matches[0]!.matchId))) throw new Error('The match is not in the record');
}

async function until(what: string, isSo: () => Promise<boolean>): Promise<void> {
  for (const end = Date.now() + RECORDED_WITHIN_MS; !(await isSo()); await wait(50)) {
    if (Date.now() > end) throw new Error(`In ${RECORDED_WITHIN_MS / 1000} s it was not so that ${what}`);
  }
}

async function launch(...args: string[]): Promise<void> {
  // Its output is dropped: it names pictures that are deleted at the end of the trial.
  const child = spawn(process.execPath, [APPLICATION, ...args], { stdio: ['ignore', 'ignore', 'inherit'] });
  const [code] = await once(child, 'exit');
  if (code !== 0) throw new Error(`The launch with ${args.join(' ')} ended with code ${code}`);
}

/** Takes pictures in accented English. The launch fails if a text has not been translated. */
function picture(folder: string, walk: string): Promise<void> {
  const data = ['--fixture', '--locale=en-XA', `--data-dir=${join(folder, `data of ${walk}`)}`];
  return launch(...data, `--screenshot-dir=${join(folder, walk)}`, `--screenshot-walk=${walk}`);
}

const folder = mkdtempSync(join(tmpdir(), 'orvane-trial-'));
const record = join(folder, 'record');
// Only root can capture with the stand-in for dumpcap. For other users, the right to capture belongs to the file of the
// real dumpcap, so the application must find that one.
if (process.getuid?.() === 0) process.env.PATH = hearingOnlyThis(join(folder, 'bin'));
await recordMatch(record);
console.log('The application recorded a match and quit.');
await Promise.all([
  launch('--smoke', `--data-dir=${record}`),
  picture(folder, 'all'),
  picture(folder, 'battle'),
]);
console.log('It opened its record again, and showed every screen.');
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
