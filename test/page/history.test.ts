// The history in a real browser: its pages, its length after a change, and the way back from a match.
import type { MatchesListRequest } from '@orvane/shared';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type OpenedPage, openPage, startBrowser } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';

const sample = sampleAnswers({ count: 120 });
let browser: Browser;
let window: OpenedPage;
const asked: (MatchesListRequest | undefined)[] = [];
let failing = false;
/** The end of the import that runs. */
const importEnd = Promise.withResolvers<void>();

beforeAll(async () => {
  browser = await startBrowser();
  window = await openPage(browser, {
    answer: async (channel, request) => {
      if (channel === 'import.pcapng') {
        await importEnd.promise;
        throw new Error('the file is gone');
      }
      if (channel === 'matches.list') {
        asked.push(request as MatchesListRequest | undefined);
        if (failing) throw new Error('the disk is full');
      }
      return sample.answer(channel, request as never);
    },
  });
  await window.page.locator('.history-row').first().waitFor();
  await window.settled();
}, 60_000);
afterAll(async () => {
  await browser.close();
  sample.close();
});

/** How long the list is; only the rows near the eye are drawn. */
const rows = async () =>
  Number(await window.page.locator('li:has(> .history-row)').first().getAttribute('aria-setsize'));

test('older matches come on request, and all of them again after a change', async () => {
  const older = window.page.getByRole('button', { name: 'Show older matches' });
  const focused = () => window.page.locator('li:focus-within').getAttribute('aria-posinset');
  expect(await rows()).toBe(50);
  await older.click();
  await window.settled();
  // The keyboard goes on with the first of the new rows.
  expect([await rows(), await focused()]).toEqual([100, '51']);

  asked.length = 0;
  await window.push('matches:changed', { reason: 'updated', matchIds: [] });
  await window.settled();
  expect(asked).toEqual([{ limit: 100 }]);
  expect(await rows()).toBe(100);

  failing = true;
  await older.click();
  await window.page.getByText('The older matches could not be loaded: the disk is full').waitFor();
  failing = false;
  await older.click();
  await window.settled();
  expect([await rows(), await older.count(), await focused()]).toEqual([120, 0, '101']);
});

test('a match opened from the list leads back to the same place without asking again', async () => {
  const list = window.page.locator('.screen-fixed__list');
  await list.evaluate((element) => element.scrollTo(0, 4000));
  await window.settled();
  const top = await list.evaluate((element) => element.scrollTop);
  const row = window.page.locator('[aria-posinset="43"]');
  const before = await row.innerText();

  asked.length = 0;
  await row.getByRole('button').click();
  await window.page.locator('main > :not([hidden]) h1').waitFor();
  await window.page.locator('[data-rail] [data-screen="history"]').click();
  expect(await row.innerText()).toBe(before);
  expect(await list.evaluate((element) => element.scrollTop)).toBe(top);
  expect(asked).toEqual([]);
});

test('an import that fails says so, also to a player who went to another screen', async () => {
  const { page } = window;
  const words = 'Import failed: the file is gone';
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await page.click('[data-rail] [data-screen="opponents"]');
  await page.locator('.opponent-row').first().waitFor();
  importEnd.resolve();
  await page.getByText(words).waitFor();

  await page.click('[data-rail] [data-screen="history"]');
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await page.locator('.history .notice').getByText(words).waitFor();
});
