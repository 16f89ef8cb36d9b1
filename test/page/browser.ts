// The browser that all tests of a file share.
import type { Browser } from 'playwright-core';
import { afterAll } from 'vitest';
import {
  type OpenedPage,
  openPage as openPageIn,
  type PageOptions,
  startBrowser,
} from '../../tools/page/opened-page.ts';
import { beforeAllInBrowser } from '../this-computer.ts';

/** The browser of the test file that runs now. A process runs one test file at a time. */
let browser: Browser | undefined;

/** Starts the browser, then prepares what the tests share; closes it after them. */
export function withBrowser(prepare?: (browser: Browser) => Promise<void>): void {
  beforeAllInBrowser(async () => {
    browser = await startBrowser();
    await prepare?.(browser);
  });
  afterAll(() => browser?.close());
}

export function openPage(options: PageOptions): Promise<OpenedPage> {
  return openPageIn(browser!, options);
}
