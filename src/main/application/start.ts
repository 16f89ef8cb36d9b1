// A launch of the application, from its command line to its exit code.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  APP_NAME,
  activeLocale,
  type CodedMessage,
  ENGLISH_STATE,
  setActiveLocale,
  textOf,
} from '@orvane/shared';
import { type LaunchOptions, parseLaunchOptions } from '../contracts/launch-options.ts';
import { preStoreUi } from '../contracts/locale.ts';
import type { InstanceClaim, Serve, Shell } from '../shell/shell.ts';
import { startFailureBox } from '../words/words.ts';
import { Application, type ApplicationOptions } from './application.ts';
import { QUIT_DEADLINE_MS } from './quit.ts';
import { launchRefusal } from './refusal.ts';

const CLAIM_AGAIN_MS = 100;
/** Sample data runs in this folder of the data directory, so that it can be seen while the player's record is open. */
const SAMPLE_FOLDER = 'sample';

interface Launch {
  args: readonly string[];
  shell: Shell;
  packaged: boolean;
  page: Serve;
}

/** Resolves with the exit code once everything is closed. */
export async function start({ args, shell, packaged, page }: Launch): Promise<number> {
  const launch = parseLaunchOptions(args);
  const systemLanguages = await shell.systemLanguages();
  setActiveLocale({ ...ENGLISH_STATE, ui: preStoreUi(systemLanguages), system: systemLanguages });

  const refusal = launchRefusal(launch, packaged);
  if (refusal !== null) {
    await tell(shell, launch, refusal);
    return 2;
  }
  // A smoke run must not touch the player's own record. A screenshot run may: it only takes pictures.
  const forTrial =
    launch.smoke && launch.dataDir === null ? mkdtempSync(join(tmpdir(), 'orvane-smoke-')) : null;
  const record = resolve(launch.dataDir ?? forTrial ?? join(shell.applicationData(), APP_NAME));
  const dataDir = launch.fixture ? join(record, SAMPLE_FOLDER) : record;
  const code = await run({ launch, shell, packaged, page, dataDir, systemLanguages });
  // The last processes of a browser may still write there.
  if (forTrial !== null) rmSync(forTrial, { recursive: true, force: true, maxRetries: 5 });
  return code;
}

/** Opens the application, unless another process has its data directory. */
async function run(options: ApplicationOptions): Promise<number> {
  const { shell, launch, dataDir } = options;
  const application = new Application(options);
  const claim = await claimWhenLeft(() => shell.claimInstance(dataDir, () => application.bringForward()));
  if (claim.state === 'refused') {
    const { lockFailureText } = await import('./start-failures.ts');
    await tell(shell, launch, lockFailureText(claim.cause, dataDir));
    return 1;
  }
  if (claim.state === 'second') {
    console.error(`${APP_NAME} is open on ${dataDir} already.`);
    if (launch.hidden) return 1;
    // An open window with sample data is left alone: this launch may have asked for other sample data than it shows.
    if (!launch.fixture) claim.summon();
    return 0;
  }
  const { code, failure, hasStarted } = await application.run(() => claim.leave());
  claim.release();
  if (code === 0) application.installUpdate();
  if (failure !== null) await tell(shell, launch, failure, hasStarted ? APP_NAME : undefined);
  return code;
}

/**
 * An application that was just closed may still be storing its last match. Waits for that, so that a player can close
 * the window and open it again at once.
 */
async function claimWhenLeft(claimInstance: () => InstanceClaim): Promise<InstanceClaim> {
  const givesUpAt = performance.now() + QUIT_DEADLINE_MS + CLAIM_AGAIN_MS;
  for (;;) {
    const claim = claimInstance();
    if (claim.state !== 'second' || !claim.isLeaving || performance.now() > givesUpAt) return claim;
    await wait(CLAIM_AGAIN_MS);
  }
}

/** Says why there is no window: in a box, or only in the terminal for a run that shows nothing. */
async function tell(
  shell: Shell,
  launch: LaunchOptions,
  reason: CodedMessage | string,
  title?: string,
): Promise<void> {
  console.error(textOf(reason));
  if (launch.hidden) return;
  const box = startFailureBox(reason);
  await shell.showErrorBox({ title: title ?? box.title, content: box.content, language: activeLocale().ui });
}
