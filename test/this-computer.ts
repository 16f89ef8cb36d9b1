// What a test needs of this computer. On Windows, where not all of it can be had, the test is skipped and says what it
// lacks. Elsewhere `npm test` sees to every program before it begins, and a test without its program fails.
import { spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { beforeAll, beforeEach, expect, type RunnerTestCase, TestRunner } from 'vitest';
import { findBrowsers } from '../src/main/shell/find-browser.ts';
import { thisUser } from '../src/main/shell/user-system.ts';

const IS_WINDOWS = process.platform === 'win32';

/** The programs that can show the window here. */
export const BROWSERS = findBrowsers(thisUser, process.env.ORVANE_BROWSER ?? null);
const LACKS_BROWSER = IS_WINDOWS && BROWSERS.length === 0;

function skipTest(reason: string): void {
  TestRunner.getCurrentTest<RunnerTestCase>().context.skip(reason);
}

/** To call before a test runs another program. With the arguments `ask`, the program succeeds if it can be used. */
export function needs(program: string, ask = ['--version']): void {
  if (IS_WINDOWS && spawnSync(program, ask).status !== 0)
    skipTest(`this computer cannot run ${[program, ...ask].join(' ')}`);
}

/** To call first in a test that opens the window or a page. */
export function needsBrowser(): void {
  if (LACKS_BROWSER) skipTest('this computer has no browser that Orvane can use');
}

/** As `beforeAll`, where every test of the file or group needs a browser. */
export function beforeAllInBrowser(prepare: () => Promise<void>): void {
  beforeEach(needsBrowser);
  if (!LACKS_BROWSER) beforeAll(prepare);
}

/** To call first in a test that captures from the network. */
export function needsRoot(): void {
  if (process.getuid?.() !== 0) skipTest('capturing needs root');
}

/** To call first in a test of something that Windows cannot do. */
export function windowsCannot(act: string): void {
  if (IS_WINDOWS) skipTest(`Windows cannot ${act}`);
}

/** Expects that nobody but the player may read these files and folders. Windows has no such modes. */
export function expectPrivate(...paths: string[]): void {
  if (!IS_WINDOWS) for (const path of paths) expect(statSync(path).mode & 0o077, path).toBe(0);
}
