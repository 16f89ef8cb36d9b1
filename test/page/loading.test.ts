// The loading state of a screen, in a real browser and against answers that come in any order.
import type { Page } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import { browserScript } from '../../tools/page/browser-script.ts';
import { withBrowser } from './browser.ts';

/**
 * Built into one script a single time, then put into a fresh document before each test.
 */
const PROBE = new URL('./loading-probe.tsx', import.meta.url);
let page: Page;
let script: string;

withBrowser(async (browser) => {
  script = await browserScript(PROBE);
  page = await browser.newPage();
});

beforeEach(async () => {
  // Leaving for an empty document throws away the `probe` of the test before. The wait below makes
  // sure that the load for key "a" has begun, so every test can rely on `runs[0]`.
  await page.goto('about:blank');
  await page.addScriptTag({ content: script });
  await page.waitForFunction(() => probe.runs.length === 1);
});

/** Runs a step in the page and answers the state and the loads once everything has come to rest. */
async function after(step: () => void) {
  // Playwright sends the step to the page as source text. It can use `probe` and other globals of
  // the page, but no variable of the test around it.
  await page.evaluate(step);
  return page.evaluate(async () => {
    // The timer lets waiting promises run first, and the frame gives React time to draw, so that
    // `probe.state` is the state after the step.
    await new Promise((resolve) => setTimeout(resolve));
    await new Promise((resolve) => requestAnimationFrame(resolve));
    const { data, error, loading } = probe.state;
    return { data, error, loading, runs: probe.runs.map(({ key }) => key).join('') };
  });
}

test('only the newest answer counts, whatever the order in which they come', async () => {
  const changed = await after(() => probe.setKey('b'));
  expect(changed).toEqual({ data: null, error: null, loading: true, runs: 'ab' });
  await after(() => probe.runs[1]?.answer('of b'));
  // The load for "a" began first and is answered last. Its answer must not replace "of b".
  const late = await after(() => probe.runs[0]?.answer('of a'));
  expect(late).toEqual({ data: 'of b', error: null, loading: false, runs: 'ab' });
});

test('reloads during a load become one, and a key change takes them with it', async () => {
  await after(() => {
    // Three reloads while the first load runs lead to one more load, not three: the keys read "aa"
    // after the answer.
    for (let n = 0; n < 3; n += 1) probe.state.reload();
  });
  const answered = await after(() => probe.runs[0]?.answer('first'));
  expect(answered).toMatchObject({ data: 'first', loading: true, runs: 'aa' });
  await after(() => probe.state.reload());
  await after(() => probe.setKey('b'));
  // The reload asked for just before the key change is dropped. The third load is already the one
  // for "b", and "aab" shows that no further "a" was begun.
  const settled = await after(() => probe.runs[2]?.answer('second'));
  expect(settled).toMatchObject({ data: 'second', loading: false, runs: 'aab' });
});

test('a failure keeps the last answer, and the next success clears it', async () => {
  await after(() => probe.runs[0]?.answer('good'));
  await after(() => probe.state.reload());
  const failed = await after(() => probe.runs[1]?.fail('the disk is full'));
  expect(failed).toEqual({ data: 'good', error: 'the disk is full', loading: false, runs: 'aa' });
  await after(() => probe.state.reload());
  const healed = await after(() => probe.runs[2]?.answer('better'));
  expect(healed).toMatchObject({ data: 'better', error: null, loading: false });
});
