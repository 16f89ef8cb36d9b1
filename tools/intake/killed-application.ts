// Kills the application again and again while it uploads. In the end, the intake service must have every match exactly
// once, and the share log must list what was sent. This takes some minutes; build the page first:
// node tools/run.mjs build
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { SHARE_ACCEPT_LABEL, type UploadStatus } from '@orvane/shared';
import { Store } from '@orvane/store';
import { storeMatches } from '../../src/main/share/test-uploads.ts';
import { type LaunchedApplication, launchApplication } from '../../test/launched-application.ts';
import { startIntake } from './service.ts';

const MATCHES = 500;
const KILLS = 20;
/** How many matches are added before each start, so that there is always something to upload. */
const MATCHES_AT_ONCE = MATCHES / KILLS;
/** Long enough that many kills come between a request and its answer. */
const INTAKE_DELAY_MS = 250;
/** What the player answers to the questions of the first start. */
const ANSWERS = ['Somewhere else · 其他地區', 'Yes · 是', SHARE_ACCEPT_LABEL];

const top = mkdtempSync(join(tmpdir(), 'orvane-killed-'));
const dataDir = join(top, 'data');
const intake = await startIntake(join(top, 'intake'));

/** Opens the application, and waits for the page. */
async function launch(answers: string[] = []): Promise<LaunchedApplication> {
  const args = ['--allow-upload', `--intake=${intake.origin}`];
  const application = launchApplication(dataDir, { args, answers });
  await application.hear('page');
  return application;
}

/** Adds matches while the application is closed. */
function play(after: number): string[] {
  const store = Store.open({ dataDir });
  const matchIds = storeMatches(store, MATCHES_AT_ONCE, after);
  store.close();
  return matchIds;
}

function logged(event: string): number {
  const lines = readFileSync(join(dataDir, 'logs', 'pipeline.jsonl'), 'utf8').split('\n');
  return lines.filter((line) => line.includes(`"event":"${event}"`)).length;
}

function expectSame(what: string, found: readonly string[], wanted: readonly string[]): void {
  if (found.toSorted().join() === wanted.toSorted().join()) return;
  throw new Error(`${what}: ${found.length} matches, ${new Set(found).size} different, of ${wanted.length}`);
}

const first = await launch(ANSWERS);
while (!(await first.evaluate('orvane.settings.get().then(({ shareMatches }) => shareMatches)')))
  await wait(100);
await first.close();

intake.delayMs = INTAKE_DELAY_MS;
const matchIds: string[] = [];
/**
 * In ms: each kill comes within this time after an upload began. It grows when a kill came before the first request.
 */
let span = 2_000;
for (let kill = 1; kill <= KILLS; kill++) {
  matchIds.push(...play(matchIds.length));
  const before = intake.requests.length;
  const application = await launch();
  const start = performance.now();
  const upload = application.evaluate('orvane.upload.now()').catch(() => null);
  await Promise.race([upload, wait(Math.random() * span)]);
  const moment = Math.round(performance.now() - start);
  // The browser ends by itself.
  application.child.kill('SIGKILL');
  await application.ended;
  const requests = intake.requests.slice(before);
  // The busier the computer, the later the first request.
  if (requests.length === 0) span *= 1.5;
  const arrived = new Set(intake.matchIds()).size;
  const sent = requests.join(', ') || 'no request';
  console.log(`Kill ${kill} after ${moment} ms: ${sent}; ${arrived} of ${matchIds.length} matches arrived`);
}

intake.delayMs = 0;
const last = await launch();
// One upload sends only a few bundles. While more are left, it ends as "idle".
let status: UploadStatus;
do {
  status = await last.evaluate<UploadStatus>('orvane.upload.now()');
  console.log(
    `Last start: ${status.state}, ${status.sent.matches} matches in ${status.sent.bundles} bundles`,
  );
} while (status.state === 'idle');
await last.close();

expectSame('The intake service', intake.matchIds(), matchIds);
const store = Store.open({ dataDir });
const shares = store.listShares();
store.close();
expectSame(
  'The share log',
  shares.flatMap((share) => share.matchIds),
  matchIds,
);
const notes = new Set(shares.map(({ note }) => note));
if ([...notes].join() !== 'upload') throw new Error(`The share log has entries of ${[...notes]}`);
console.log(
  `Every match arrived once. The share log lists ${shares.length} bundles; the log tells of ${logged('upload.staged')} ` +
    `that were made and ${logged('upload.recorded')} that were confirmed.`,
);
await intake.close();
rmSync(top, { recursive: true });
