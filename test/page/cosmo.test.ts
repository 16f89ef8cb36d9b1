// The Cosmo Gate in a real browser: attempts by filter, a number that is not typed yet, and erasing for good.
import type { CosmoAttemptRow, CosmoAttemptsPage, CosmoHealth } from '@orvane/shared';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { openPage, withBrowser } from './browser.ts';

/**
 * One window and one store of sample attempts serve the tests here from first to last, so what a
 * test changes stays changed for the next. The test that erases has to stay at the end, since it
 * leaves the store with no attempts for a later one to open.
 */
const sample = sampleAnswers();
afterAll(sample.close);
let window: OpenedPage;
/** What the page is told is wrong with the store of attempts. */
let trouble: Partial<CosmoHealth> = {};
/** Newer attempts, which a test adds to those of the sample. */
let newer: CosmoAttemptRow[] = [];
/** The next save waits for this. */
let saving: Promise<void> | undefined;
/**
 * Filled before the answer is worked out, so a save that is still held back is already in it.
 * Tests empty it with `asked.length = 0`, which keeps the one array that the answering function
 * writes to.
 */
const asked: [channel: string, request: unknown][] = [];

withBrowser(async () => {
  window = await openPage({
    answer: async (channel, request) => {
      asked.push([channel, request]);
      // While `saving` is undefined this goes on at once. A promise that has been resolved does
      // not hold up later saves either, so a test may leave it in place.
      if (channel === 'cosmo.settings.set') await saving;
      const answer = await sample.answer(channel, request);
      if (channel === 'cosmo.attempts') {
        const page = answer as CosmoAttemptsPage;
        // The added rows stand in front of the stored ones, so `newer` has to be in the list's own
        // order, newest first. The store does not know them, and `total` does not count them.
        return { ...page, attempts: [...newer, ...page.attempts] };
      }
      // `trouble` is spread last so that its fields win over the sample's. An empty object leaves
      // the health as the sample gives it.
      return channel === 'cosmo.health' ? { ...(answer as CosmoHealth), ...trouble } : answer;
    },
  });
  // What changes in the sample reaches the page as an event. A push that fails is dropped here,
  // since an unhandled rejection would make Vitest fail the run.
  sample.subscribe((event, payload) => void window.push(event, payload).catch(() => undefined));
  await window.page.locator('[data-rail] [data-screen="cosmo-attempts"]').waitFor();
});

const KEEP_EVERY = "Keep every attempt's battle frames";
const requests = (channel: string) =>
  asked.filter(([name]) => name === channel).map(([, request]) => request);

/** Goes to another screen first, so that the page asks for the list again. */
async function openAttempts(): Promise<void> {
  await window.page.click('[data-rail] [data-screen="history"]');
  await window.page.click('[data-rail] [data-screen="cosmo-attempts"]');
  await window.settled();
}

async function openSettings(): Promise<void> {
  await window.page.click('[data-rail] [data-screen="settings"]');
}

test('a filter asks for its own attempts, and one that is opened leads back to them', async () => {
  const { page } = window;
  await openAttempts();
  await page.getByRole('button', { name: 'Show older attempts' }).click();
  // The click returns before the request has arrived, hence the poll. It also makes sure that the
  // last request carries a `before`, which the filter must not take over.
  await expect.poll(() => requests('cosmo.attempts').at(-1)).toHaveProperty('before');
  await window.settled();
  const list = page.locator('.screen-fixed__list:visible');
  // Moves away from the top, or the check for 0 after the filter would hold without the list
  // having gone back.
  await list.evaluate((element) => element.scrollTo(0, 400));
  await page.locator('[data-field="cosmo-outcome"] select').selectOption('cleared');
  await expect.poll(() => page.locator('li[data-attempt]:not([data-outcome="cleared"])').count()).toBe(0);
  expect(await list.evaluate((element) => element.scrollTop)).toBe(0);
  // `toEqual` on the whole request shows that the filter starts again from the newest attempts: a
  // `before` left from the older ones would fail here.
  expect(requests('cosmo.attempts').at(-1)).toEqual({ outcome: 'cleared', limit: 50 });

  const shown = await page.locator('li[data-attempt]').count();
  // Emptied only when the filtered list is there, so that a request for attempts found below can
  // only come from opening one or going back.
  asked.length = 0;
  await page.locator('li[data-attempt] button').first().click();
  await page.getByText('Against your best here').waitFor();
  await page.click('[data-back]');
  expect(await page.locator('li[data-attempt]').count()).toBe(shown);
  expect(requests('cosmo.attempts')).toEqual([]);
});

test('an evening is summed up once all of it is shown', async () => {
  const { page, settled } = window;
  await openAttempts();
  const evenings = page.locator('[data-sitting]');
  const last = evenings.nth((await evenings.count()) - 1);
  // The oldest evening shown may go on among the attempts that are not loaded yet, so its head
  // gives no count. The first one has another evening after it and is therefore complete.
  expect(await last.textContent()).not.toContain('attempt');
  expect(await evenings.first().textContent()).toContain('attempt');
  const older = page.getByRole('button', { name: 'Show older attempts' });
  // The button goes away when nothing older is left. Waiting for rest after each click keeps the
  // loop from seeing a button that is about to vanish.
  while (await older.isVisible()) {
    await older.click();
    await settled();
  }
  for (const head of await evenings.allTextContents()) expect(head).toContain('attempt');
});

test('an attempt at an unknown EX stage is compared with none', async () => {
  const { page } = window;
  const [newest] = (await sample.answer('cosmo.attempts')).attempts;
  // `newBest` is set on purpose: even an attempt marked as a best must not show the word while its
  // stage is null. Its own `battleUid` keeps it apart from the attempt it is copied from.
  newer = [{ ...newest!, battleUid: '1', exStage: null, gaveUp: false, score: 1, newBest: true }];
  await openAttempts();
  // The list has its answer by now and keeps the row, so emptying this early does not disturb the
  // rest of the test and leaves nothing behind for the next.
  newer = [];
  const first = page.locator('[data-attempt]').first();
  expect(await first.textContent()).toContain('EX unknown');
  expect(await first.textContent()).not.toContain('Best');
  await page.getByText('End only').click();
  await page.getByText('Your party').waitFor();
  // `count` does not wait, so the line before has to: until the opened attempt is drawn, 0 would
  // be found in any case.
  expect(await page.getByText('Against your best here').count()).toBe(0);
});

test('an attempt that has the focus is never below the head of its evening', async () => {
  const { page } = window;
  await openAttempts();
  // Starts at the end and walks backwards, because a row that scrolls in from above arrives at the
  // upper edge, where the head of the evening can lie over it.
  await page.locator('[data-attempt]').last().focus();
  const covered: string[] = [];
  for (let back = 0; back < 30; back += 1) {
    await page.keyboard.press('Shift+Tab');
    const above = await page.evaluate(() => {
      const { left, top } = document.activeElement!.getBoundingClientRect();
      // Asks which element is on top just inside the upper left corner of the focused one. If that
      // belongs to a `.sitting`, the head covers the focus, and its text is kept so that a failure
      // names the evening. A point outside the window gives null and counts as not covered.
      return document.elementFromPoint(left + 12, top + 4)?.closest('.sitting')?.textContent ?? null;
    });
    if (above !== null) covered.push(above);
  }
  expect(covered).toEqual([]);
});

test.each([960, 1280])('unseen evenings are as high as guessed, at %i px', async (width) => {
  const { page } = window;
  // The size stays for the tests that follow, which run in the same window.
  await page.setViewportSize({ width, height: 860 });
  await openAttempts();
  const heights = await page.locator('.attempts section').evaluateAll((evenings) =>
    evenings.map((evening) => {
      // The computed value reads like "auto 480px". Without "auto " in front, `parseFloat` takes
      // the 480 and stops at the unit. It is read before the next line makes the evening lay out
      // its content, which gives the real height.
      const guessed = getComputedStyle(evening).getPropertyValue('contain-intrinsic-block-size');
      (evening as HTMLElement).style.contentVisibility = 'visible';
      return [Number.parseFloat(guessed.replace('auto ', '')), evening.getBoundingClientRect().height];
    }),
  );
  // Adds up place 0 of each pair, the guesses, and then place 1, the real heights. Single evenings
  // may be off as long as the sum is right: for 10000 px guessed, 10150 px pass and 10300 px do
  // not.
  const [guessed, real] = [0, 1].map((at) => heights.reduce((sum, height) => sum + height[at]!, 0));
  expect(Math.abs(real! / guessed! - 1)).toBeLessThan(0.02);
});

test('runs stay open when older and newer attempts come, and the keyboard goes to the older ones', async () => {
  const { page, push, settled } = window;
  const [newest] = (await sample.answer('cosmo.attempts')).attempts;
  const givenUp = (battleUid: string) => ({ ...newest!, battleUid, gaveUp: true });
  newer = [givenUp('2'), givenUp('1')];
  await openAttempts();
  const runs = page.locator('[data-run="give-ups"] > button');
  const opened = await runs.count();
  // The selector does not ask whether a run is open, so each button keeps its place in the list
  // while the ones before it are clicked.
  for (const run of await runs.all()) await run.click();
  const lines = page.locator('.attempts section button');
  // Counted after the runs are opened, because their lines count too. With 60 lines shown,
  // `nth(60)` below is the 61st, the first of those that came.
  const shown = await lines.count();
  await page.getByRole('button', { name: 'Show older attempts' }).press('Enter');
  await expect.poll(() => lines.nth(shown).evaluate((line) => line === document.activeElement)).toBe(true);

  // The new attempt joins the front, next to the two given up before it. The event then makes the
  // page ask again, so `newer` has to be set first and may be emptied only after the page has come
  // to rest.
  newer = [givenUp('3'), ...newer];
  await push('cosmo:changed', { reason: 'recorded', count: 1 });
  await settled();
  newer = [];
  expect(await lines.count()).toBeGreaterThan(shown);
  // Equal, not just at least as many: the runs opened before are still open, and those that came
  // with the older attempts are closed.
  expect(await page.locator('[data-run="give-ups"] > button[aria-expanded="true"]').count()).toBe(opened);
});

test('a number of days counts once it is typed, not when the window is left', async () => {
  const { page } = window;
  await openSettings();
  await page.getByLabel('Keep them for a number of days').check();
  const days = page.locator('.cosmo-retention input[type="number"]');
  expect([await days.inputValue(), await days.getAttribute('placeholder')]).toEqual(['', '90']);
  // What choosing the option may have sent does not matter here. From now on, only typing, the
  // lost focus and the wheel can add a request.
  asked.length = 0;
  await days.pressSequentially('3');
  // The browser sends this event when the player switches to another window.
  await days.evaluate((field) => field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  await days.pressSequentially('0');
  // With the mouse over the field, the wheel scrolls the page and does not change the number.
  const above = () => days.evaluate((field) => field.getBoundingClientRect().top);
  // Scrolling up moves the field down, so its `top` must grow. The wait for that also gives a
  // wrong save time to show up before the next check.
  const before = await above();
  await days.hover();
  await page.mouse.wheel(0, -100);
  await expect.poll(above).toBeGreaterThan(before);
  expect(requests('cosmo.settings.set')).toEqual([]);
  // Leaving the field is what makes the number count. The list must hold one save with 30: a 3 in
  // it would mean that the half typed number was taken.
  await days.press('Tab');
  await expect
    .poll(() => requests('cosmo.settings.set'))
    .toEqual([{ retention: { kind: 'keep-days', days: 30 } }]);
});

/** Ways to choose "Keep every" after typing a number. */
const CHANGES_OF_MIND: [string, (page: Page) => Promise<void>][] = [
  ['a click on its words', (page) => page.getByText(KEEP_EVERY).click({ delay: 60 })],
  ['a click on its mark', (page) => page.getByLabel(KEEP_EVERY).click({ delay: 60 })],
  [
    'a press beside the words first',
    async (page) => {
      const { x, y, height } = (await page.getByText(KEEP_EVERY).boundingBox())!;
      // Presses 4 px under the words, so the number field loses the focus before the choice itself
      // is clicked.
      await page.mouse.click(x + 4, y + height + 4);
      await page.getByText(KEEP_EVERY).click({ delay: 60 });
    },
  ],
  [
    'the keyboard',
    async (page) => {
      await page.keyboard.press('Shift+Tab');
      // The arrow key checks the radio button it moves to, so other choices may be passed on the
      // way up. Even then no save but "Keep every" may come of it.
      while (!(await page.getByLabel(KEEP_EVERY).isChecked())) await page.keyboard.press('ArrowUp');
    },
  ],
];

// Four ways times two choices make eight tests. The title takes its words from the front of each
// entry, which is why `way` is passed along though the test does not use it.
test.each(
  CHANGES_OF_MIND.flatMap(([way, change]) =>
    ['Keep them for a number of days', 'Keep them for the newest attempts only'].map(
      (choice) => [choice, way, change] as const,
    ),
  ),
)('"%s" with a number drops no frame when %s takes it back', async (choice, _way, change) => {
  const { page } = window;
  await openSettings();
  await page.getByLabel(choice).check();
  await page.locator('.cosmo-retention input[type="number"]').pressSequentially('3');
  // The 3 is in the field but not yet confirmed. The full list is compared below, so a save of 3
  // that is sent before "Keep every" fails the test, even if it is taken back at once.
  asked.length = 0;
  await change(page);
  await expect.poll(() => requests('cosmo.settings.set')).toEqual([{ retention: { kind: 'keep-all' } }]);
  expect(await page.getByLabel(KEEP_EVERY).isChecked()).toBe(true);
});

test('a choice stays shown while it is saved, the next click counts, and a refused number gives way', async () => {
  const { page } = window;
  await openSettings();
  const days = page.getByLabel('Days to keep').last();
  const isKept = page.getByLabel('Keep my Cosmo Gate attempts');
  const hold = Promise.withResolvers<void>();
  // Holds the save open, so that the page can be looked at between the click and the answer.
  saving = hold.promise;
  asked.length = 0;
  await page.getByLabel('Keep them for a number of days').check();
  await days.pressSequentially('12.5');
  // This click does two things: it takes the focus from the number, which saves it, and it unticks
  // the box. The 60 ms between press and release leave the page time to redraw in the middle of
  // the click.
  await isKept.click({ delay: 60 });
  const shown = async () => [await days.inputValue(), await isKept.isChecked()];
  // 12.5 is shown as 13, and both changes are visible though no save has been answered yet.
  expect(await shown()).toEqual(['13', false]);
  hold.resolve();
  await expect
    .poll(() => requests('cosmo.settings.set'))
    .toEqual([{ retention: { kind: 'keep-days', days: 13 } }, { recording: false }]);
  await window.settled();
  expect(await shown()).toEqual(['13', false]);
  // Too high, too low and empty: each time the field goes back to 13, the last number saved. None
  // of them is sent, so the count of saves stays at the two from above.
  for (const refused of ['3651', '0', '']) {
    await days.fill(refused);
    await days.press('Tab');
    expect(await days.inputValue()).toBe('13');
  }
  expect(requests('cosmo.settings.set').length).toBe(2);
});

test.each<[string, Partial<CosmoHealth>, string]>([
  [
    'locked from the start',
    { available: false, failure: 'locked' },
    'cannot be opened at the moment: another program has locked the database.',
  ],
  [
    'on a full disk',
    { failure: 'disk-full' },
    'cannot write to your Cosmo Gate records at the moment: the disk is full.',
  ],
])('records that are %s are told of as whole', async (_, health, words) => {
  const { page, push, settled } = window;
  for (const screen of ['cosmo-bosses', 'cosmo-attempts', 'settings']) {
    // Set before the screen is opened, so that what it asks for on opening already tells of the
    // trouble.
    trouble = health;
    await page.click(`[data-rail] [data-screen="${screen}"]`);
    const notice = page.locator('.notice', { hasText: words });
    await notice.waitFor();
    // The records themselves are whole, so the notice must neither call them damaged nor offer to
    // erase them.
    expect(await notice.textContent()).not.toMatch(/erase|damaged/i);
    // The header shows no number, since records that are not open cannot be counted.
    if (health.available === false)
      expect(await page.locator('.pane:not([hidden]) .screen-header').innerText()).not.toMatch(/\d/);
    // The trouble has to end before the event is pushed, because the event makes the page ask
    // again. The other way round, it could read the old state and keep the notice.
    trouble = {};
    await push('cosmo:changed', { reason: 'recorded', count: 0 });
    await settled();
    expect(await notice.count()).toBe(0);
  }
});

test('erasing asks first, and then nothing is left', async () => {
  const { page } = window;
  // Taken before anything is clicked. The message at the end must name this same number, which
  // also shows that "Keep them" erased nothing.
  const { total } = await sample.answer('cosmo.attempts');
  await openSettings();
  await page.getByRole('button', { name: 'Erase all Cosmo Gate records' }).click();
  const keep = page.getByRole('button', { name: 'Keep them' });
  const { y, height } = (await keep.boundingBox())!;
  // The lower edge of the button has to be inside the window without scrolling. In a window 860 px
  // high, a button at 800 with a height of 32 ends at 832 and passes.
  expect(y + height).toBeLessThan(page.viewportSize()!.height);
  await keep.click();
  await page.getByRole('button', { name: 'Erase all Cosmo Gate records' }).click();
  await page.getByRole('button', { name: 'Erase everything' }).click();
  await page.getByText(`Erased ${total} Cosmo Gate attempts.`).waitFor();
  await page.getByText('0 attempts kept.').waitFor();
  // The line before reads what the page says; this one asks the store itself.
  expect((await sample.answer('cosmo.attempts')).total).toBe(0);
});
