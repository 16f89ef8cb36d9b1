// Measures what the page costs: its script, the time to its first paint, and the frames while a long list scrolls.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Browser } from 'playwright-core';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { builtPage } from '../page/built-page.ts';
import { BUILT_PAGE } from '../page/config.ts';
import { openPage, startBrowser } from '../page/opened-page.ts';
import { sampleAnswers } from '../page/sample-answers.ts';
import { type TableTimes, tableTimes } from '../page/table-times.ts';
import { type Measurement, withinLimit } from './measurement.ts';

/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 8;

export async function bench(): Promise<Measurement[]> {
  await builtPage();
  const browser = await startBrowser();
  const sample = sampleAnswers({ count: 500 });
  const answer = sample.answer as AnswerRequest;
  try {
    const paints: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) paints.push(await firstPaint(browser, answer));
    const frame = await longestFrame(browser, answer);
    const tables: TableTimes[] = [];
    for (let round = 0; round < ROUNDS; round += 1) tables.push(await tableTimes(browser, answer));
    const best = (time: keyof TableTimes) => Math.min(...tables.map((times) => times[time]));
    return [
      withinLimit('the script for all screens in English, compressed', scriptSize(), 250, 'kB'),
      withinLimit("from the page's load to its first paint", Math.min(...paints), 100),
      withinLimit('the longest frame while 500 matches scroll', frame, 16),
      withinLimit('another order of 2,000 teams, from the click to its picture', best('sorted'), 16),
      withinLimit('the statistics of the other side, from the click to their picture', best('switched'), 100),
    ];
  } finally {
    sample.close();
    await browser.close();
  }
}

function scriptSize(): number {
  const page = readFileSync(join(BUILT_PAGE, 'index.html'), 'utf8');
  const assets = join(BUILT_PAGE, 'assets');
  const loaded = readdirSync(assets).filter((name) => name.endsWith('.js') && page.includes(name));
  return loaded.reduce((sum, name) => sum + gzipSync(readFileSync(join(assets, name))).length, 0) / 1000;
}

async function firstPaint(browser: Browser, answer: AnswerRequest): Promise<number> {
  const { page, settled, close } = await openPage(browser, { answer });
  await page.locator('[data-rail]').waitFor();
  await settled();
  const time = await page.evaluate(() => {
    const [navigation] = performance.getEntriesByType('navigation');
    const paint = performance.getEntriesByName('first-paint')[0];
    return paint!.startTime - (navigation as PerformanceNavigationTiming).responseEnd;
  });
  await close();
  return time;
}

/** Each place in the list counts with its quickest round: a frame that is slow by itself is slow in all of them. */
async function longestFrame(browser: Browser, answer: AnswerRequest): Promise<number> {
  const { page, settled, close } = await openPage(browser, { answer });
  await page.locator('main li button').first().waitFor();
  await settled();
  const more = page.getByRole('button', { name: 'Show older matches' });
  for (; await more.count(); await settled()) await more.click();
  const rounds: number[][] = [];
  for (let round = 0; round < ROUNDS; round += 1) rounds.push(await page.evaluate(scrollThrough));
  await close();
  const places = Math.min(...rounds.map((frames) => frames.length));
  const quickest = Array.from({ length: places }, (_, at) =>
    Math.min(...rounds.map((frames) => frames[at]!)),
  );
  return Math.max(...quickest);
}

/** Runs in the page: how long each frame took to prepare while the list scrolled from end to end. */
async function scrollThrough(): Promise<number[]> {
  const list = document.querySelector('.screen-fixed__list');
  if (list === null) throw new Error('There is no list');
  list.scrollTop = 0;
  const { port1, port2 } = new MessageChannel();
  const frames: number[] = [];
  while (list.scrollTop + list.clientHeight < list.scrollHeight - 1) {
    await new Promise((resolve) => requestAnimationFrame(resolve));
    const start = performance.now();
    list.scrollTop += 120;
    // Its message comes once the frame is drawn.
    await new Promise((resolve) => {
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
    frames.push(performance.now() - start);
  }
  return frames;
}
