// What only the browser's own language data tells: the clocks, ranges and characters that players will see.
import { ENGLISH_STATE, type InterfaceLocale } from '@orvane/shared';
import { type Browser, type CDPSession, chromium, type Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findBrowsers, isFile } from '../../main/shell/find-browser.ts';

/** What the bundle hands to the functions that run in the browser. */
declare const kit: typeof import('./formatters.ts') & typeof import('./messages.tsx');

let browser: Browser;
let page: Page;
let devtools: CDPSession;

beforeAll(async () => {
  const home = process.env.HOME ?? '/';
  const [executablePath = ''] = findBrowsers(
    { platform: process.platform, env: process.env, home, isFile },
    null,
  );
  browser = await chromium.launch({ executablePath, args: ['--no-sandbox'] });
  page = await browser.newPage();
  devtools = await page.context().newCDPSession(page);
  await page.addScriptTag({ content: await kitScript() });
}, 60_000);
afterAll(() => browser?.close());

async function kitScript(): Promise<string> {
  const entry = 'virtual:kit';
  const source = `
    import * as formatters from '${import.meta.dirname}/formatters.ts';
    import * as messages from '${import.meta.dirname}/messages.tsx';
    globalThis.kit = { ...formatters, ...messages };`;
  const built = await build({
    configFile: false,
    logLevel: 'error',
    plugins: [
      {
        name: 'kit',
        resolveId: (id) => (id === entry ? id : null),
        load: (id) => (id === entry ? source : null),
      },
    ],
    build: { write: false, minify: false, rolldownOptions: { input: entry, output: { format: 'iife' } } },
  });
  return (built as Rolldown.RolldownOutput).output[0].code;
}

function speak(ui: InterfaceLocale): Promise<boolean> {
  return page.evaluate((state) => kit.enterLocale(state), { ...ENGLISH_STATE, ui });
}

const inZone = (timezoneId: string) => devtools.send('Emulation.setTimezoneOverride', { timezoneId });

it.each<[InterfaceLocale, clock: string, list: string, years: RegExp]>([
  ['en', '02:05 PM', 'A, B and C', /^Dec 20, 2025 – Jan 20$/],
  ['ko', '오후 02:05', 'A, B 및 C', /^2025년.+2026년/],
  ['ja', '14:05', 'A、B、C', /^2025.+2026/],
  ['zh-TW', '下午02:05', 'A、B和C', /^2025.+2026/],
])('%s has its own clock, lists and ranges', async (ui, clock, list, years) => {
  await inZone('UTC');
  await speak(ui);
  const texts = await page.evaluate(() => {
    const now = Date.UTC(2026, 0, 20, 14, 5);
    const range = kit.dateRangeText(now - 31 * kit.DAY, now, 'short', now);
    return [kit.formatClock(now, now), kit.formatList(['A', 'B', 'C']), kit.utcClock(0), range];
  });
  expect(texts).toEqual([clock, list, '00:00', expect.stringMatching(years)]);
});

it('a family, a flag and a letter with its accent are one character each', async () => {
  const characters = await page.evaluate(() => [...kit.graphemes('👩‍👩‍👧🇰🇷e\u0301한')]);
  expect(characters).toEqual(['👩‍👩‍👧', '🇰🇷', 'e\u0301', '한']);
});

it('a computer that moved to another time zone shows its new time at the next date', async () => {
  await speak('en');
  const clock = () => page.evaluate(() => kit.formatClock(Date.UTC(2026, 0, 20, 14, 5)));
  await inZone('Asia/Seoul');
  const seoul = await clock();
  await inZone('America/New_York');
  expect([seoul, await clock()]).toEqual(['11:05 PM', '09:05 AM']);
});
