// The history in a real browser: its pages, its length after a change, and the way back from a match.
import type { MatchesListRequest, MatchesPage } from '@orvane/shared';
import { afterAll, expect, test } from 'vitest';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { openPage, withBrowser } from './browser.ts';

/**
 * 120 matches make two full pages of 50 and a last one of 20. The tests share this store, and
 * those that use `window` also share how far its list is loaded and scrolled, so their order
 * matters.
 */
const sample = sampleAnswers({ count: 120 });
afterAll(sample.close);
let window: OpenedPage;
/**
 * Holds only the requests for the list, including those that are made to fail, since they are
 * noted before the error is thrown.
 */
const asked: (MatchesListRequest | undefined)[] = [];
let failing = false;
/** How many of the newest matches the page is not told of yet. */
let toCome = 0;
/**
 * The end of the running import, which a test decides by rejecting it. Once rejected it stays so,
 * and the next import fails at once unless a new promise is put here first.
 */
let importEnd = Promise.withResolvers<never>();

withBrowser(async () => {
  window = await openPage({
    answer: async (channel, request) => {
      if (channel === 'import.pcapng') return importEnd.promise;
      if (channel === 'matches.list') {
        const page = request as MatchesListRequest | undefined;
        asked.push(page);
        if (failing) throw new Error('the disk is full');
        const answer = await sample.answer('matches.list', page);
        // Only the answer that begins at the newest match is cut at its front. With `toCome` at
        // 30, the first row is the 31st match. Pages asked for with `before` start further down
        // and stay whole.
        return page?.before ? answer : { ...answer, matches: answer.matches.slice(toCome) };
      }
      return sample.answer(channel, request);
    },
  });
  await window.page.locator('.history-row').first().waitFor();
  // The first row can be there before the list has come to rest, and the tests start by counting.
  await window.settled();
});

/** How many rows the list has, also those that are not drawn because they are out of sight. */
const rows = async () =>
  Number(await window.page.locator('li:has(> .history-row)').first().getAttribute('aria-setsize'));

test('older matches come on request, and all of them again after a change', async () => {
  const older = window.page.getByRole('button', { name: 'Show older matches' });
  const focused = () => window.page.locator('li:focus-within').getAttribute('aria-posinset');
  expect(await rows()).toBe(50);
  await older.click();
  await window.settled();
  // The first of the new rows has the focus.
  expect([await rows(), await focused()]).toEqual([100, '51']);

  // After the change the page must ask once for all 100 rows it shows. Asking for 50 would shorten
  // the list under the player, and two requests would show up as two entries.
  asked.length = 0;
  await window.push('matches:changed', { reason: 'updated', matchIds: [] });
  await window.settled();
  expect(asked).toEqual([{ limit: 100 }]);
  expect(await rows()).toBe(100);

  // The failed request must leave the button in place, since the same button is used for the
  // second try.
  failing = true;
  await older.click();
  await window.page.getByText('The older matches could not be loaded: the disk is full').waitFor();
  failing = false;
  await older.click();
  await window.settled();
  // The last page brings 20 rows, so the list ends at 120 and the button is gone. The focus is on
  // row 101, the first of the new ones.
  expect([await rows(), await older.count(), await focused()]).toEqual([120, 0, '101']);
});

test('a match opened from the list leads back to the same place without asking again', async () => {
  const list = window.page.locator('.screen-fixed__list');
  await list.evaluate((element) => element.scrollTo(0, 4000));
  await window.settled();
  // Read back instead of expecting 4000, because the browser limits the position to what the list
  // can scroll.
  const top = await list.evaluate((element) => element.scrollTop);
  const row = window.page.locator('[aria-posinset="43"]');
  const before = await row.innerText();

  asked.length = 0;
  await row.getByRole('button').click();
  await window.page.locator('main > :not([hidden]) h1').waitFor();
  await window.page.locator('[data-rail] [data-screen="history"]').click();
  expect(await row.innerText()).toBe(before);
  expect(await list.evaluate((element) => element.scrollTop)).toBe(top);
  // The same text and the same position could also come from a fresh list. Only the empty record
  // shows that the old one was kept.
  expect(asked).toEqual([]);
});

test('rows in sight stay where they are when new ones come above them, also behind an open match', async () => {
  const { page, push, settled } = window;
  // The number has to be set before the event, because the page asks again as soon as it hears of
  // the change.
  const withheld = async (matches: number) => {
    toCome = matches;
    await push('matches:changed', { reason: 'imported', matchIds: [] });
    await settled();
  };
  // Text and height on the screen together: the text shows that it is the same match, `y` that it
  // has not moved by a pixel.
  const place = async (at: number) => {
    const row = page.locator(`[aria-posinset="${at}"]`);
    return [await row.innerText(), (await row.boundingBox())?.y];
  };
  await withheld(30);
  // With 30 withheld, row 13 is match 43. With 10 withheld the same match is row 33, and with none
  // it is row 43, so the three places below must be equal.
  const before = await place(13);
  await withheld(10);
  expect(await place(33)).toEqual(before);

  await page.locator('[aria-posinset="33"] button').click();
  // The ten newest arrive while the list is hidden behind the match. Its place has to be right
  // once the player goes back.
  await withheld(0);
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  expect(await place(43)).toEqual(before);
});

test.each([960, 1920])('%d px wide, a list knows from the start how long it is', async (width) => {
  // Each width gets a window of its own, as a list that has been scrolled already knows the real
  // heights of its rows. It must be closed here.
  const { page, settled, close } = await openPage({
    width,
    answer: sample.answer,
  });
  await page.locator('.history-row').first().waitFor();
  await settled();
  const list = page.locator('.history .screen-fixed__list');
  const length = () => list.evaluate((element) => element.scrollHeight);
  // Taken before any scrolling, while the rows out of sight still count with a guessed height.
  const guessed = await length();
  for (let part = 1; part <= 10; part += 1) {
    // Goes down in tenths so that every part is drawn once. `scrollHeight` is read anew each time
    // because it changes as real heights replace the guesses.
    await list.evaluate((element, to) => element.scrollTo(0, element.scrollHeight * to), part / 10);
    await settled();
  }
  // At most 3 percent off: for 10000 px guessed, 10200 px pass and 10400 px do not.
  expect(Math.abs((await length()) / guessed - 1)).toBeLessThan(0.03);
  await close();
});

test('the keys reach either end of the list, also past a row that is higher than the others', async () => {
  const { page, settled, close } = await openPage({
    answer: async (channel, request) => {
      const answer = await sample.answer(channel, request);
      if (channel !== 'matches.list') return answer;
      const { matches, ...page } = answer as MatchesPage;
      // A guild name long enough to make its row higher than the rest. It goes to places 10 and 30
      // of the 50, which are rows 11 and 31.
      const long = 'The Wandering Lanterns of the Northern Coast and of all its Islands';
      return {
        ...page,
        matches: matches.map((match, at) =>
          at % 20 === 10 ? { ...match, opponent: { ...match.opponent, guild: long } } : match,
        ),
      };
    },
  });
  await page.locator('.history-row').first().waitFor();
  await settled();
  const list = page.locator('.history .screen-fixed__list');
  await list.focus();
  const top = () => list.evaluate((element) => element.scrollTop);
  await page.keyboard.press('End');
  // Row 50 is the last, as only the first page is loaded. Both ends are polled because the list
  // may take a moment to get there.
  await expect.poll(() => page.locator('[aria-posinset="50"]').isVisible()).toBe(true);
  await page.keyboard.press('Home');
  await expect.poll(top).toBe(0);
  await close();
});

test('an import that fails says so, also to a player who went to another screen', async () => {
  const { page } = window;
  const words = 'Import failed: the file is gone';
  // Nothing answers this import until `importEnd` is rejected, so it runs on through all the
  // screens visited below.
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await page.click('[data-rail] [data-screen="opponents"]');
  await page.locator('.opponent-row').first().waitFor();
  // A player who comes back before the end sees that the import still runs.
  await page.click('[data-rail] [data-screen="history"]');
  expect(await page.getByRole('button', { name: 'Importing' }).isDisabled()).toBe(true);
  await page.click('[data-rail] [data-screen="opponents"]');
  await page.locator('.opponent-row').first().click();
  await page.locator('.opponent-matches button').first().click();
  // Goes as far as the battle of a match, whose step controls are on the screen when the message
  // comes.
  await page.click('[role="tab"][id$="-tab-battle"]');
  await page.locator('.step-controls').waitFor();
  importEnd.reject(new Error('the file is gone'));
  // `hover` only succeeds when nothing covers the message.
  await page.locator('.toasts').getByText(words).hover();

  await page.click('[data-rail] [data-screen="history"]');
  // `importEnd` is still the rejected promise, so this import fails straight away, with the player
  // on History. There the message belongs in the notice of the screen.
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await page.locator('.history .notice').getByText(words).waitFor();

  // A match that was opened from History covers the notice there.
  importEnd = Promise.withResolvers();
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await page.locator('.history-row').first().click();
  await page.locator('main > :not([hidden]) h1').waitFor();
  importEnd.reject(new Error('the disk is gone'));
  await page.locator('.toasts').getByText('Import failed: the disk is gone').waitFor();
  // The message also has to wait on History itself, for the player who missed the toast.
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await page.locator('.history .notice').getByText('Import failed: the disk is gone').waitFor();
});
