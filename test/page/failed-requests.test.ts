// What a player reads when a button's request fails: the reason, and which of the screen's requests it was.
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type OpenedPage, openPage, startBrowser } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';

const REFUSED = new Set(['settings.set', 'cosmo.settings.set', 'cosmo.erase', 'diagnostics.copy']);

const sample = sampleAnswers();
let browser: Browser;
let window: OpenedPage;

beforeAll(async () => {
  browser = await startBrowser();
  window = await openPage(browser, {
    answer: async (channel, request) => {
      if (REFUSED.has(channel)) throw new Error('the disk is full');
      return sample.answer(channel, request as never);
    },
  });
});
afterAll(async () => {
  await browser.close();
  sample.close();
});

test.each<[string, string, (page: Page) => Promise<unknown>]>([
  [
    'Your answer was not saved: the disk is full',
    'share',
    (page) => page.getByLabel('Where you live').selectOption({ index: 1 }),
  ],
  [
    'The Cosmo Gate setting was not saved: the disk is full',
    'settings',
    // It stays as the store has it, so that no check mark can be waited for.
    (page) => page.getByLabel('Show the Cosmo Gate pages').click(),
  ],
  [
    'The Cosmo Gate records were not erased: the disk is full',
    'settings',
    (page) => page.getByRole('button', { name: 'Erase all Cosmo Gate records' }).click(),
  ],
  [
    'Copy failed: the disk is full',
    'diagnostics',
    (page) => page.getByRole('button', { name: 'Copy diagnostics' }).click(),
  ],
])('%s', async (words, screen, ask) => {
  const { page } = window;
  await page.click(`[data-rail] [data-screen="${screen}"]`);
  await ask(page);
  await page.getByText(words).waitFor();
  // Whoever reads it can try again.
  expect(await page.locator('main [disabled]', { hasText: /Erase all|Copy/ }).count()).toBe(0);
});
