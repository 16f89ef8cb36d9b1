// The Cosmo Gate in a real browser: attempts by filter, a number that is not typed yet, and erasing for good.
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type OpenedPage, openPage, startBrowser } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';

const sample = sampleAnswers();
let browser: Browser;
let window: OpenedPage;
const asked: [channel: string, request: unknown][] = [];

beforeAll(async () => {
  browser = await startBrowser();
  window = await openPage(browser, {
    answer: (channel, request) => {
      asked.push([channel, request]);
      return sample.answer(channel, request as never);
    },
  });
  sample.subscribe((event, payload) => void window.push(event, payload).catch(() => undefined));
  await window.page.locator('[data-rail] [data-screen="cosmo-attempts"]').waitFor();
});
afterAll(async () => {
  await browser.close();
  sample.close();
});

const requests = (channel: string) =>
  asked.filter(([name]) => name === channel).map(([, request]) => request);

test('a filter asks for its own attempts, and one that is opened leads back to them', async () => {
  const { page } = window;
  await page.click('[data-rail] [data-screen="cosmo-attempts"]');
  await page.locator('[data-attempt]').first().waitFor();
  const list = page.locator('.screen-fixed__list:visible');
  await list.evaluate((element) => element.scrollTo(0, 400));
  await page.locator('[data-field="cosmo-outcome"] select').selectOption('cleared');
  await expect.poll(() => page.locator('li[data-attempt]:not([data-outcome="cleared"])').count()).toBe(0);
  expect(await list.evaluate((element) => element.scrollTop)).toBe(0);
  expect(requests('cosmo.attempts').at(-1)).toEqual({ outcome: 'cleared', limit: 50 });

  const shown = await page.locator('li[data-attempt]').count();
  asked.length = 0;
  await page.locator('li[data-attempt] button').first().click();
  await page.getByText('Against your best here').waitFor();
  await page.click('[data-back]');
  expect(await page.locator('li[data-attempt]').count()).toBe(shown);
  expect(requests('cosmo.attempts')).toEqual([]);
});

test('an attempt that has the focus is never below the head of its evening', async () => {
  const { page } = window;
  await page.click('[data-rail] [data-screen="cosmo-attempts"]');
  await window.settled();
  await page.locator('[data-attempt]').last().focus();
  const covered: string[] = [];
  for (let back = 0; back < 30; back += 1) {
    await page.keyboard.press('Shift+Tab');
    const above = await page.evaluate(() => {
      const { left, top } = document.activeElement!.getBoundingClientRect();
      return document.elementFromPoint(left + 12, top + 4)?.closest('.sitting')?.textContent ?? null;
    });
    if (above !== null) covered.push(above);
  }
  expect(covered).toEqual([]);
});

test.each([960, 1280])('unseen evenings are as high as guessed, at %i px', async (width) => {
  const { page, settled } = window;
  await page.setViewportSize({ width, height: 860 });
  await page.click('[data-rail] [data-screen="cosmo-attempts"]');
  await settled();
  const heights = await page.locator('.attempts section').evaluateAll((evenings) =>
    evenings.map((evening) => {
      const guessed = getComputedStyle(evening).getPropertyValue('contain-intrinsic-block-size');
      (evening as HTMLElement).style.contentVisibility = 'visible';
      return [Number.parseFloat(guessed.replace('auto ', '')), evening.getBoundingClientRect().height];
    }),
  );
  const [guessed, real] = [0, 1].map((at) => heights.reduce((sum, height) => sum + height[at]!, 0));
  expect(Math.abs(real! / guessed! - 1)).toBeLessThan(0.02);
});

test('a number of days counts once it is typed, not when the window is left', async () => {
  const { page } = window;
  await page.click('[data-rail] [data-screen="settings"]');
  await page.getByLabel('Keep them for a number of days').check();
  const days = page.locator('.cosmo-retention input[type="number"]');
  expect([await days.inputValue(), await days.getAttribute('placeholder')]).toEqual(['', '90']);
  asked.length = 0;
  await days.pressSequentially('3');
  // What a browser does when the player switches to another window.
  await days.evaluate((field) => field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  await days.pressSequentially('0');
  expect(requests('cosmo.settings.set')).toEqual([]);
  await days.press('Tab');
  await expect
    .poll(() => requests('cosmo.settings.set'))
    .toEqual([{ retention: { kind: 'keep-days', days: 30 } }]);
});

test('erasing asks first, and then nothing is left', async () => {
  const { page } = window;
  const { total } = await sample.answer('cosmo.attempts');
  await page.getByRole('button', { name: 'Erase all Cosmo Gate records' }).click();
  await page.getByRole('button', { name: 'Keep them' }).click();
  await page.getByRole('button', { name: 'Erase all Cosmo Gate records' }).click();
  await page.getByRole('button', { name: 'Erase everything' }).click();
  await page.getByText(`Erased ${total} Cosmo Gate attempts.`).waitFor();
  await page.getByText('0 attempts kept.').waitFor();
  expect((await sample.answer('cosmo.attempts')).total).toBe(0);
});
