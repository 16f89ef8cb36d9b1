// The loading state of a screen, in a real browser and against answers that come in any order.
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserScript } from '../../src/main/shell/browser-scripts.ts';
import { startBrowser } from '../../tools/page/opened-page.ts';

const PROBE = new URL('./loading-probe.tsx', import.meta.url);
let browser: Browser;
let script: string;

beforeAll(async () => {
  [browser, script] = await Promise.all([startBrowser(), browserScript(PROBE)]);
}, 60_000);
afterAll(() => browser.close());

async function openProbe(): Promise<Page> {
  const page = await browser.newPage();
  await page.setContent('<body></body>');
  await page.addScriptTag({ content: script });
  await page.waitForFunction(() => probe.runs.length === 1);
  return page;
}

/** Runs a step in the page and answers the state and the loads once everything has come to rest. */
async function after(page: Page, step: () => void) {
  await page.evaluate(step);
  return page.evaluate(async () => {
    await new Promise((resolve) => setTimeout(resolve));
    await new Promise((resolve) => requestAnimationFrame(resolve));
    const { data, error, loading } = probe.state;
    return { data, error, loading, runs: probe.runs.map(({ key }) => key).join('') };
  });
}

test('only the newest answer counts, whatever the order in which they come', async () => {
  const page = await openProbe();
  const changed = await after(page, () => probe.setKey('b'));
  expect(changed).toEqual({ data: null, error: null, loading: true, runs: 'ab' });
  await after(page, () => probe.runs[1]?.answer('of b'));
  const late = await after(page, () => probe.runs[0]?.answer('of a'));
  expect(late).toEqual({ data: 'of b', error: null, loading: false, runs: 'ab' });
  await page.close();
});

test('reloads during a load become one, and a key change takes them with it', async () => {
  const page = await openProbe();
  await after(page, () => {
    for (let n = 0; n < 3; n += 1) probe.state.reload();
  });
  const answered = await after(page, () => probe.runs[0]?.answer('first'));
  expect(answered).toMatchObject({ data: 'first', loading: true, runs: 'aa' });
  await after(page, () => probe.state.reload());
  await after(page, () => probe.setKey('b'));
  const settled = await after(page, () => probe.runs[2]?.answer('second'));
  expect(settled).toMatchObject({ data: 'second', loading: false, runs: 'aab' });
  await page.close();
});

test('a failure keeps the last answer, and the next success clears it', async () => {
  const page = await openProbe();
  await after(page, () => probe.runs[0]?.answer('good'));
  await after(page, () => probe.state.reload());
  const failed = await after(page, () => probe.runs[1]?.fail('the disk is full'));
  expect(failed).toEqual({ data: 'good', error: 'the disk is full', loading: false, runs: 'aa' });
  await after(page, () => probe.state.reload());
  const healed = await after(page, () => probe.runs[2]?.answer('better'));
  expect(healed).toMatchObject({ data: 'better', error: null, loading: false });
  await page.close();
});
