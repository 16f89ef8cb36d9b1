// The built page in a real browser, behind the real bridge script: start, ways between screens, events, languages.
import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { type Channel, coded } from '@orvane/shared';
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type OpenedPage, openPage, startBrowser } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';

const sample = sampleAnswers();
let browser: Browser;
const opened: OpenedPage[] = [];

beforeAll(async () => {
  execFileSync(process.execPath, [fileURLToPath(new URL('../../tools/run.mjs', import.meta.url)), 'build']);
  browser = await startBrowser();
}, 60_000);
afterEach(() => Promise.all(opened.splice(0).map((page) => page.close())));
afterAll(async () => {
  await browser.close();
  sample.close();
});

type Answers = { [C in Channel]?: (request: unknown) => unknown };

/** The page over the sample data, with other answers for some channels; notes what was asked and complained of. */
async function start(answers: Answers = {}) {
  const asked: string[] = [];
  const lines: string[] = [];
  const window = await openPage(browser, {
    answer: (channel, request) => {
      asked.push(channel);
      const own = answers[channel];
      return own ? own(request) : sample.answer(channel, request as never);
    },
  });
  opened.push(window);
  window.page.on('console', (line) => line.type() === 'error' && lines.push(line.text()));
  await window.page.locator('#root > *').first().waitFor();
  await window.settled();
  return { ...window, asked, lines };
}

const go = (page: Page, screen: string) => page.click(`[data-rail] [data-screen="${screen}"]`);
const current = (page: Page) => page.getAttribute('[data-rail] [aria-current="page"]', 'data-screen');
const title = (page: Page) => page.locator('main > :not([hidden]) h1').innerText();
const cosmo = (sectionEnabled: boolean) => async () => ({
  ...(await sample.answer('cosmo.settings.get')),
  sectionEnabled,
});

test('a plain browser tab is told that it is not the window', async () => {
  const window = await openPage(browser, { answer: () => null, bridge: false });
  opened.push(window);
  await window.page.getByText('This page is not running inside Orvane.').waitFor();
  expect(await window.page.locator('nav').count()).toBe(0);
});

test('the page starts at History, and every failure of a start-up request is one line', async () => {
  const refuse = () => {
    throw new Error(`orvane-error:${JSON.stringify(coded('error.unexpected', { detail: 'no disk' }))}`);
  };
  const { page, lines, asked } = await start({ 'app.info': refuse, 'cosmo.settings.get': refuse });
  expect([await current(page), await title(page)]).toEqual(['history', 'History']);
  expect(lines).toEqual(['renderer: app.info failed at startup: no disk']);
  expect(asked).toEqual(expect.arrayContaining(['catalog.info', 'capture.status', 'diagnostics.get']));
});

test('an event is never overwritten by an answer that was asked for before it', async () => {
  const late = Promise.withResolvers<unknown>();
  const capture = await sample.answer('capture.status');
  const window = await openPage(browser, {
    answer: (channel, request) =>
      channel === 'capture.status' ? late.promise : sample.answer(channel, request as never),
  });
  opened.push(window);
  const state = window.page.locator('.rail__capture');
  await state.waitFor();
  expect(await state.innerText()).toBe('Capture unavailable');
  await window.push('capture:status', { ...capture, state: 'capturing', interfaceId: 'enp3s0' });
  late.resolve(capture);
  await window.settled();
  expect((await state.innerText()).split(/\s*\n\s*/)).toEqual(['Capturing', 'enp3s0']);
});

test('a window that broke can be started again, without the application noticing', async () => {
  const capture = await sample.answer('capture.status');
  const broken = { ...capture, state: 'capturing', interfaceId: { not: 'a text' } };
  let answer: unknown = broken;
  const { page, asked } = await start({ 'capture.status': () => answer });
  await page.getByText("Orvane's window hit an error.").waitFor();
  asked.length = 0;
  answer = capture;
  await page.click('text=Start the window again');
  await page.locator('[data-rail]').waitFor();
  expect(await current(page)).toBe('history');
  const first = ['app.info', 'catalog.info', 'capture.status', 'diagnostics.get', 'cosmo.settings.get'];
  expect(asked).toEqual(expect.arrayContaining(first));
});

test('the Cosmo Gate goes with its section, also from under the player', async () => {
  let on = true;
  const { page, push, settled } = await start({ 'cosmo.settings.get': () => cosmo(on)() });
  await go(page, 'cosmo-bosses');
  expect(await current(page)).toBe('cosmo-bosses');
  on = false;
  await push('cosmo:changed', { reason: 'settings', count: 0 });
  await settled();
  expect(await current(page)).toBe('history');
  expect(await page.locator('[data-screen^="cosmo"]').count()).toBe(0);
});

test('another language rebuilds every word and leaves the player where they are', async () => {
  const { page, push } = await start();
  await go(page, 'rating');
  const state = await sample.answer('locale.get');
  await push('app:locale', { ...state, data: 'ko', ui: 'ko', drafts: true });
  await page.locator('html[lang="ko"]').waitFor();
  expect([await current(page), await title(page)]).toEqual(['rating', '레이팅']);
  await push('app:locale', state);
  await page.locator('html[lang="en"]').waitFor();
  expect(await title(page)).toBe('Rating');
});
