// What a player reads when a button's request fails: the reason, and which of the screen's requests it was.
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { openPage, withBrowser } from './browser.ts';

const REFUSED = new Set(['settings.set', 'cosmo.settings.set', 'cosmo.erase', 'diagnostics.copy']);

const sample = sampleAnswers();
afterAll(sample.close);
let window: OpenedPage;

withBrowser(async () => {
  window = await openPage({
    answer: async (channel, request) => {
      if (REFUSED.has(channel)) throw new Error('the disk is full');
      return sample.answer(channel, request);
    },
  });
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
    // Not `check()`, which waits for a check mark: the box stays as the store has it.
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
  // The player can try again.
  expect(await page.locator('main [disabled]', { hasText: /Erase all|Copy/ }).count()).toBe(0);
});
