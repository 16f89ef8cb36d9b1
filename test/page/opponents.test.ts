// The opponents in a real browser: a list of thousands, and a note that is written while the last one is saved.
import type { OpponentSummary } from '@orvane/shared';
import { afterAll, expect, test } from 'vitest';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { openPage, withBrowser } from './browser.ts';

const sample = sampleAnswers();
afterAll(sample.close);
let window: OpenedPage;
let many: Awaited<ReturnType<typeof thousands>>;
const held: (() => void)[] = [];

/** Repeats the sample's opponents until there are 2,000. */
async function thousands() {
  const { opponents } = await sample.answer('opponents.list');
  const many = Array.from({ length: 2000 }, (_, at): OpponentSummary => {
    const opponent = opponents[at % opponents.length]!;
    return at < opponents.length ? opponent : { ...opponent, pseudonym: at.toString(16).padStart(64, '0') };
  });
  return { opponents: many, total: many.length };
}

withBrowser(async () => {
  many = await thousands();
  window = await openPage({
    answer: async (channel, request) => {
      if (channel === 'opponents.list') return many;
      if (channel === 'opponents.setNote') await new Promise<void>((resolve) => held.push(resolve));
      return sample.answer(channel, request);
    },
  });
  await window.page.click('[data-rail] [data-screen="opponents"]');
  await window.page.locator('.opponent-row').first().waitFor();
});

test('thousands of opponents scroll to the last one, with only some of them drawn', async () => {
  const { page } = window;
  expect(await page.locator('.opponent-row').count()).toBeLessThan(60);
  await page.locator('.screen-fixed__list').evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await page.locator('li[aria-posinset="2000"]').waitFor();
  await page.locator('.screen-fixed__list').evaluate((list) => list.scrollTo(0, 0));
  await page.locator('li[aria-posinset="1"]').waitFor();
});

test("the browser's own search finds every opponent", async () => {
  const { page } = window;
  await page.keyboard.press('Control+f');
  await expect.poll(() => page.locator('.opponent-row').count()).toBe(2000);
  // After a visit to another screen, only the rows in sight are drawn again.
  await page.click('[data-rail] [data-screen="share"]');
  await page.click('[data-rail] [data-screen="opponents"]');
  await page.locator('.opponent-row').first().waitFor();
  expect(await page.locator('.opponent-row').count()).toBeLessThan(60);
});

test('a record fits its column in a narrow window, also with matches that were not decided', async () => {
  const { page } = window;
  await page.setViewportSize({ width: 960, height: 800 });
  await window.settled();
  const lines = await page
    .locator('.opponent-row__figure .strong, .opponent-row__record > *')
    .evaluateAll((parts) =>
      parts.map((part) => {
        const words = document.createRange();
        words.selectNodeContents(part);
        return [part.textContent, words.getClientRects().length];
      }),
    );
  expect(lines.join()).toContain('undecided');
  expect(lines.filter(([, count]) => count !== 1)).toEqual([]);
});

test.each([960, 1280])('a record keeps clear of the facts beside it, %d px wide', async (width) => {
  const { page } = window;
  await page.setViewportSize({ width, height: 800 });
  await page.click('[data-rail] [data-screen="opponents"]');
  await page.locator('.opponent-row', { hasText: 'undecided' }).first().click();
  const record = page.locator('.opponent-record .readout');
  expect(await record.innerText()).toMatch(/\d – \d,?\s+\d undecided/);
  const end = await record.evaluate((element) => {
    const words = document.createRange();
    words.selectNodeContents(element);
    return words.getBoundingClientRect().right;
  });
  const facts = await page.locator('.opponent-record .facts').boundingBox();
  await page.click('[data-rail] [data-screen="opponents"]');
  expect(end).toBeLessThan(facts!.x);
});

test('what is typed while a note is saved stays, and the tidied tags come back', async () => {
  const { page } = window;
  await page.locator('.opponent-row').first().click();
  const note = page.getByLabel('Your note');
  const tags = page.getByLabel('Tags, comma-separated');
  await note.fill('Bans Juniper every time.');
  await tags.fill('cleave ,  Cleave, avoid');
  await page.getByRole('button', { name: 'Save note' }).click();
  await expect.poll(() => held.length).toBe(1);
  await note.pressSequentially('!');
  held.pop()?.();
  // A screen reader reads out what has the role "status".
  await page
    .getByRole('status')
    .filter({ hasText: /^Saved / })
    .waitFor();
  expect([await note.inputValue(), await tags.inputValue()]).toEqual([
    'Bans Juniper every time.!',
    'cleave, avoid',
  ]);
  const pseudonym = await page.locator('.facts code').innerText();
  const stored = await sample.answer('opponents.get', { pseudonym });
  expect(stored?.note).toMatchObject({ text: 'Bans Juniper every time.', tags: ['cleave', 'avoid'] });
});

test('Back from a match finds the opponent as it was, and a reload the note that was not saved', async () => {
  const { page, settled } = window;
  const note = page.getByLabel('Your note');
  await note.fill('Bans Hazel');
  const match = page.locator('.opponent-matches button').last();
  await match.scrollIntoViewIfNeeded();
  const place = await match.boundingBox();
  await match.click();
  await page.locator('.duel').waitFor();
  await page.getByRole('button', { name: 'Back' }).click();
  expect(await match.boundingBox()).toEqual(place);
  await page.reload();
  await page.click('[data-rail] [data-screen="opponents"]');
  await page.locator('.opponent-row').first().click();
  expect(await note.inputValue()).toBe('Bans Hazel');
  await page.getByRole('button', { name: 'Save note' }).click();
  await expect.poll(() => held.length).toBe(1);
  held.pop()?.();
  await settled();
  expect(await page.evaluate(() => localStorage.length)).toBe(0);
});

test('tags keep to the place of their player in every list, and a tip names those without room', async () => {
  const { page, settled } = window;
  const { opponents } = await sample.answer('opponents.list');
  const tags = ['W'.repeat(24), 'always bans the healer', 'avoid'];
  for (const { pseudonym } of opponents)
    await sample.answer('opponents.setNote', { pseudonym, text: '', tags });
  await page.click('[data-rail] [data-screen="history"]');
  await page.locator('.history-row .tags').first().waitFor();
  await settled();
  const widths = await page
    .locator('.history-row__player')
    .evaluateAll((players) => players.map(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth));
  expect(Math.max(...widths)).toBe(0);

  const more = page.locator('.tags__more').first();
  expect(await more.innerText()).toBe('+2');
  await more.hover();
  await page.locator('.tip').waitFor();
  expect(await page.locator('.tip li').allInnerTexts()).toEqual(tags.slice(1));

  many = await thousands();
  await page.click('[data-rail] [data-screen="opponents"]');
  const row = page.locator('.opponent-row').first();
  const [name, tag] = [row.locator('.side'), row.locator('.tag').first()];
  await tag.waitFor();
  expect((await tag.boundingBox())?.x).toBe((await name.boundingBox())?.x);
});
