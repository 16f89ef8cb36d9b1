// Formats that depend on the language data of the browser, which differs from that of Node.
import { ENGLISH_STATE, type InterfaceLocale } from '@orvane/shared';
import type { CDPSession, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { withBrowser } from '../../../test/page/browser.ts';
import { browserScript } from '../../../tools/page/browser-script.ts';

/**
 * Only the type is known here. The object itself lives in the page, so it can be used nowhere but
 * inside callbacks given to `page.evaluate`.
 */
declare const kit: typeof import('./test-formatters.ts').kit;

let page: Page;
let devtools: CDPSession;

withBrowser(async (browser) => {
  page = await browser.newPage();
  devtools = await page.context().newCDPSession(page);
  const content = await browserScript(new URL('./test-formatters.ts', import.meta.url));
  await page.addScriptTag({ content });
});

function speak(ui: InterfaceLocale): Promise<boolean> {
  // The callback runs in the page and cannot see variables of this file, so the state is handed
  // over as an argument.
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
    // 31 days before January 20, 2026 is December 20, 2025, so the range crosses a new year and
    // has to show a year.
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
  // The language is set once and not again between the two readings. The second one is therefore
  // right only if the date formatters made for the first zone are dropped when the zone's offsets
  // change. 14:05 UTC is 23:05 in Seoul and 09:05 in New York.
  await speak('en');
  const clock = () => page.evaluate(() => kit.formatClock(Date.UTC(2026, 0, 20, 14, 5)));
  await inZone('Asia/Seoul');
  const seoul = await clock();
  await inZone('America/New_York');
  expect([seoul, await clock()]).toEqual(['11:05 PM', '09:05 AM']);
});
