// The built page in a real browser, behind the real bridge script: start, ways between screens, events, languages.
import { type Channel, coded } from '@orvane/shared';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { serveFolder } from '../../src/main/shell/served-folder.ts';
import { builtPage } from '../../tools/page/built-page.ts';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { openPage, withBrowser } from './browser.ts';

type Answers = { [C in Channel]?: (request: unknown) => unknown };

const sample = sampleAnswers();
afterAll(sample.close);
/** Answers that a test gives in place of the sample's. */
let own: Answers = {};
/**
 * A channel is noted before its answer is looked up, so requests that fail or stay pending are in
 * here too.
 */
const asked: string[] = [];
/**
 * Texts that the page writes to the console as errors; other kinds of console line are left out.
 */
const lines: string[] = [];
let window: OpenedPage;
let page: Page;

withBrowser(async () => {
  window = await openPage({
    answer: (channel, request) => {
      asked.push(channel);
      // Looked up at each request, so a test can change its answers while the page runs. A channel
      // without an own function falls back to the sample, but a function that returns null does
      // answer null.
      const answer = own[channel];
      return answer ? (answer(request) as never) : sample.answer(channel, request);
    },
  });
  page = window.page;
  page.on('console', (line) => line.type() === 'error' && lines.push(line.text()));
});

/** Loads the page anew, with other answers for some channels. */
async function start(answers: Answers = {}): Promise<void> {
  // The answers and the emptied lists have to be in place before the reload, because the page
  // sends its first requests while it loads. The wait ends with the first element in the root,
  // when some answers may still be pending; tests that need those wait for the window to settle.
  own = answers;
  asked.length = 0;
  lines.length = 0;
  await page.reload();
  await page.locator('#root > *').first().waitFor();
}

/** An answer that the screen of the opponents cannot draw. */
const UNDRAWABLE: Answers = { 'opponents.list': () => ({ opponents: null, total: 0 }) };

const go = (screen: string) => page.click(`[data-rail] [data-screen="${screen}"]`);
const current = () => page.getAttribute('[data-rail] [aria-current="page"]', 'data-screen');
/**
 * Hidden children of main are passed over, so that the heading is the one of the screen in view.
 */
const title = () => page.locator('main > :not([hidden]) h1').innerText();

test('a plain browser tab is told that it is not the window', async () => {
  const tab = await openPage({ answer: () => null, bridge: false });
  await tab.page.getByText('This page is not running inside Orvane.').waitFor();
  expect(await tab.page.locator('nav').count()).toBe(0);
  await tab.close();
});

test('a page that does not start says what to do, in time', async () => {
  const files = serveFolder(await builtPage());
  const tab = await openPage({
    answer: () => null,
    // Without its scripts the page has only its markup and styles to show, which is the case that
    // the words are for.
    files: (path) => (path.endsWith('.js') ? null : files(path)),
  });
  const words = tab.page.getByText('Press F5 to try again.');
  expect(await words.isVisible()).toBe(false);
  // The words come into sight through an animation. Finishing it jumps to its end, so the test
  // need not sit through the delay.
  await tab.page.evaluate(() => document.getAnimations().map((waiting) => waiting.finish()));
  expect(await words.isVisible()).toBe(true);
  await tab.close();
  // The shared window did start, so the same words must not be visible there.
  expect(await page.getByText('Press F5').isVisible()).toBe(false);
});

test('the page starts at History, and every failure of a start-up request is one line', async () => {
  const refuse = () => {
    throw new Error(`orvane-error:${JSON.stringify(coded('error.unexpected', { detail: 'no disk' }))}`);
  };
  await start({ 'app.info': refuse, 'cosmo.settings.get': refuse });
  await window.settled();
  expect([await current(), await title()]).toEqual(['history', 'History']);
  // Two requests are refused, but only app.info gives a line; the refusal of cosmo.settings.get
  // adds none. The text after the colon is the detail taken out of the coded error.
  expect(lines).toEqual(['renderer: app.info failed at startup: no disk']);
  // The other requests have to go out despite the refusals. Their order and further channels do
  // not matter here.
  expect(asked).toEqual(expect.arrayContaining(['catalog.info', 'capture.status', 'diagnostics.get']));
});

test('an answer without what was asked for is one more failure, and the window stays', async () => {
  await start({ 'catalog.info': () => null, 'diagnostics.get': () => null });
  await window.settled();
  expect([await current(), await title()]).toEqual(['history', 'History']);
  // The requests themselves succeed with null, yet each has to be reported once, just like a
  // refused one.
  expect(lines).toEqual([
    expect.stringMatching(/^renderer: catalog.info failed at startup: /),
    expect.stringMatching(/^renderer: diagnostics.get failed at startup: /),
  ]);
});

test('a list that could not be read does not say that it is still loading', async () => {
  const refuse = () => Promise.reject(new Error('no disk'));
  await start({ 'matches.list': refuse, 'opponents.list': refuse });
  for (const [screen, failure] of [
    ['history', 'The history could not be loaded: '],
    ['opponents', 'Opponents could not be loaded: '],
  ] as const) {
    await go(screen);
    // The failure has to be on screen before the text is searched, since a screen may rightly say
    // that it is loading until then.
    await page.getByRole('alert').getByText(failure).waitFor();
    expect(await page.locator('main').innerText()).not.toMatch(/loading/i);
  }
});

test('the first rail has every screen, and never waits for the settings of the Cosmo Gate', async () => {
  const screens = () =>
    page.locator('[data-rail] [data-screen]').evaluateAll((all) => all.map((one) => one.dataset.screen));
  const always = ['history', 'stats', 'rating', 'opponents', 'share', 'capture', 'diagnostics', 'settings'];
  // This promise never settles. If the page waited for the settings, start would not see a drawn
  // page and the test would run out of time.
  const never = new Promise(() => {});
  await start({ 'cosmo.settings.get': () => never });
  expect(await screens()).toEqual(always);

  // The first request takes the real answer out of the array; a further one finds it empty and
  // stays pending.
  const answers = [await sample.answer('cosmo.settings.get')];
  await start({ 'cosmo.settings.get': () => answers.shift() ?? never });
  // Index 5 is the place of capture, so the two screens of the Cosmo Gate stand between share and
  // capture. There is no wait before this check: they have to be in the rail when the page is
  // first drawn.
  expect(await screens()).toEqual(always.toSpliced(5, 0, 'cosmo-bosses', 'cosmo-attempts'));
});

test('an event is never overwritten by an answer that was asked for before it', async () => {
  const capture = await sample.answer('capture.status');
  const late = Promise.withResolvers<unknown>();
  await start({ 'capture.status': () => late.promise });
  const state = page.locator('.rail__capture');
  expect(await state.innerText()).toBe('Capture unavailable');
  await window.push('capture:status', { ...capture, state: 'capturing', interfaceId: 'enp3s0' });
  // The older answer arrives after the event. Settling gives it time to do harm, so a page that
  // took it would lose "Listening" and the interface by the next check.
  late.resolve(capture);
  await window.settled();
  expect((await state.innerText()).split(/\s*\n\s*/)).toEqual(['Listening', 'Nothing heard yet', 'enp3s0']);
});

test('a language that is chosen while the page starts is the one it starts in', async () => {
  const state = await sample.answer('locale.get');
  const late = Promise.withResolvers<unknown>();
  // Not awaited here, as the answer for the language is held back until the event has been pushed.
  // The list of channels is emptied before start first waits, so the poll below cannot be met by a
  // request of an earlier test.
  const started = start({ 'locale.get': () => late.promise });
  await expect.poll(() => asked).toContain('locale.get');
  await window.push('app:locale', { ...state, ui: 'ko' });
  late.resolve(state);
  await started;
  expect([await page.getAttribute('html', 'lang'), await title()]).toEqual(['ko', '대전 기록']);
});

test('an answer that names no language starts the page in English', async () => {
  const state = await sample.answer('locale.get');
  // No answer at all, an object without fields, a bare text, one field missing, and one field of
  // the wrong type: each has to lead to English rather than to a page that does not start.
  for (const answer of [null, {}, 'en', { ...state, terms: undefined }, { ...state, system: 5 }]) {
    await start({ 'locale.get': () => answer });
    expect([await page.getAttribute('html', 'lang'), await title()], `${answer}`).toEqual(['en', 'History']);
  }
});

test('a screen that breaks leaves the rest of the window alone, and offers the way on', async () => {
  await start(UNDRAWABLE);
  await go('opponents');
  const buttons = page.locator('.failure button');
  await page.getByRole('alert').getByText('This screen could not be shown').waitFor();
  expect(await buttons.allInnerTexts()).toEqual(['Try again', 'Open Diagnostics']);
  // One breakdown gives exactly one line, even though the screen is replaced by the failure
  // message.
  expect(lines).toEqual([expect.stringMatching(/^renderer: a render error was caught/)]);
  await buttons.last().click();
  expect([await current(), await title()]).toEqual(['diagnostics', 'Diagnostics']);
});

test('the keyboard stays where the player is while its control waits, breaks or scrolls away', async () => {
  const focused = () => page.evaluate(() => document.activeElement?.className);
  const chosen = Promise.withResolvers<unknown>();
  await start({ 'import.pcapng': () => chosen.promise });
  await page.getByRole('button', { name: 'Import a capture' }).press('Enter');
  const waiting = page.getByRole('button', { name: 'Importing' });
  // The button is pressed again while the first import is pending. It has to count as disabled and
  // yet keep the focus, and the second press must not send another request.
  await waiting.press('Enter');
  expect([await waiting.isDisabled(), await focused()]).toEqual([true, 'button ']);
  expect(asked.filter((channel) => channel === 'import.pcapng')).toHaveLength(1);

  const list = page.locator('.screen-fixed__list');
  const scrolled = () => list.evaluate(({ scrollTop }) => scrollTop);
  // The focus is on the first row, which the following pages scroll out of sight. Each PageDown
  // has to move the list by more than 300 pixels all the same, so from 0 it must pass 300.
  await list.locator('li button').first().focus();
  for (let pages = 0; pages < 3; pages += 1) {
    const before = await scrolled();
    await page.keyboard.press('PageDown');
    await expect.poll(scrolled).toBeGreaterThan(before + 300);
  }
  // A click on the heading takes the focus out of the list, and Home still has to bring the list
  // back to its top.
  await page.getByRole('heading', { name: 'History' }).click();
  await page.keyboard.press('Home');
  await expect.poll(scrolled).toBe(0);

  own = UNDRAWABLE;
  await go('opponents');
  const again = page.getByRole('button', { name: 'Try again' });
  await again.waitFor();
  // Changed before the retry, so that the new request gets the sample's list and the screen can be
  // drawn. The button that had the focus goes away with the failure, and the next Tab has to land
  // inside the pane.
  own = {};
  await again.press('Enter');
  await page.locator('.opponent-row').first().waitFor();
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement?.closest('.pane') !== null)).toBe(true);
});

test('a double click does what a single one does', async () => {
  await start();
  await page.locator('.history-row').nth(1).dblclick();
  await page.locator('.duel').waitFor();
  // On the screen that opens, the button for an import lies at the same place.
  await page.getByRole('button', { name: 'Back' }).dblclick();
  await window.settled();
  expect(await title()).toBe('History');
  // The second click of the pair can fall on the import button of the screen that has just opened,
  // and must not start an import.
  expect(asked).not.toContain('import.pcapng');
  // A double click that begins on the button itself still has to work, so ignoring second clicks
  // altogether would fail here.
  await page.getByRole('button', { name: 'Import a capture' }).dblclick();
  await expect.poll(() => asked).toContain('import.pcapng');

  const idle = await sample.answer('capture.status');
  own['capture.start'] = () => ({ ...idle, state: 'capturing' });
  await go('capture');
  const startCapture = page.getByRole('button', { name: 'Start capture' });
  await startCapture.click();
  // The double click is taken apart: the status changes between its two halves, so the button
  // under the resting pointer is already "Stop capture" when the second press comes. That press
  // counts as click 2 and must not stop what the first one started.
  await window.push('capture:status', { ...idle, state: 'capturing' });
  await page.getByRole('button', { name: 'Stop capture' }).waitFor();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await window.settled();
  // The pattern takes in capture.start and capture.stop but not capture.status, which may be asked
  // freely.
  expect(asked.filter((channel) => /^capture\.st(art|op)$/.test(channel))).toEqual(['capture.start']);
});

test('a window that broke can be started again, without the application noticing', async () => {
  const capture = await sample.answer('capture.status');
  // The function below reads this variable at each request. An object where the page expects the
  // name of an interface breaks the whole window, and the later assignment mends the answer for
  // the next start.
  let answer: unknown = { ...capture, state: 'capturing', interfaceId: { not: 'a text' } };
  await start({ 'capture.status': () => answer });
  await page.getByText("Orvane's window hit an error.").waitFor();
  answer = capture;
  // Emptied so that the channels found below were asked by the second start and not by the first.
  asked.length = 0;
  await page.click('text=Start the window again');
  await page.locator('[data-rail]').waitFor();
  expect(await current()).toBe('history');
  const first = ['app.info', 'catalog.info', 'capture.status', 'diagnostics.get', 'cosmo.settings.get'];
  expect(asked).toEqual(expect.arrayContaining(first));
});

test('the rating is drawn at its whole width from the first frame on', async () => {
  await start();
  await page.evaluate(() => {
    const widths = new Set<string | null>();
    const look = () => {
      const chart = document.querySelector('[data-chart="rating"] svg');
      if (chart !== null) widths.add(chart.getAttribute('width'));
    };
    // The observer is in place before the screen opens and runs before the next paint, so the
    // width of the first frame is caught as well. The set hangs on the global object, where the
    // later evaluate finds it.
    new MutationObserver(look).observe(document, { subtree: true, childList: true, attributes: true });
    Object.assign(globalThis, { widths });
  });
  await go('rating');
  await window.settled();
  const widths = await page.evaluate(() => [...(Reflect.get(globalThis, 'widths') as Set<string>)]);
  const room = await page.locator('[data-chart="rating"]').evaluate((chart) => chart.clientWidth);
  // A chart that is drawn at one width and then stretched would leave two entries. Exactly one is
  // allowed, and it has to equal the room inside its frame.
  expect(widths).toEqual([String(room)]);
});

test('a session that is charted alone is seen, also from the end of the table', async () => {
  // In this low window the click on the last row scrolls down to the end of the table, so the
  // chart has to be brought back into view whole. The usual height is restored at the end, because
  // later tests use the same page.
  await page.setViewportSize({ width: 1280, height: 500 });
  await start();
  await go('rating');
  const row = page.locator('[data-table="sessions"] tbody tr').last();
  await row.getByRole('button', { name: 'Chart it alone' }).click();
  await page.getByText(/^Session \d+ of \d+$/).waitFor();
  const seen = () =>
    page.locator('[data-chart="rating"]').evaluate((chart) => {
      const { top, bottom } = chart.getBoundingClientRect();
      return top >= 0 && bottom <= innerHeight;
    });
  await expect.poll(seen).toBe(true);
  await page.setViewportSize({ width: 1280, height: 860 });
});

test('the columns of all ratings stay where they are while the table scrolls', async () => {
  const timeline = await sample.answer('matches.ratingTimeline');
  // Points 0 to 99 have a long match id and 100 to 199 have none. If the widths followed the rows
  // in view, the columns would move on the way from the first half to the second.
  const points = Array.from({ length: 200 }, (_, at) => ({
    ...timeline.points[0]!,
    matchId: at < 100 ? '7000000000000000000' : null,
  }));
  await start({ 'matches.ratingTimeline': () => ({ ...timeline, points }) });
  await go('rating');
  await page.getByRole('button', { name: 'Show the table' }).click();
  const table = page.locator('[data-table="points"]');
  const starts = () =>
    table.locator('th').evaluateAll((heads) => heads.map((head) => head.getBoundingClientRect().left));
  const before = await starts();
  await table.locator('tr').last().scrollIntoViewIfNeeded();
  await window.settled();
  expect(await starts()).toEqual(before);
});

test('an empty history offers both ways to fill it', async () => {
  await start({ 'matches.list': () => ({ matches: [], total: 0, nextBefore: null }) });
  await page.getByText('Nothing written down yet.').waitFor();
  await page.getByRole('button', { name: 'Import a capture' }).click();
  await expect.poll(() => asked).toContain('import.pcapng');
  await page.getByRole('button', { name: 'Start capture' }).click();
  await expect.poll(() => asked).toContain('capture.start');
  expect(await current()).toBe('capture');
  // The capture was started in the sample itself, which the later tests share, so it has to be
  // stopped there too.
  await sample.answer('capture.stop');
});

test('nothing is told or exported of matches that have yet to be read', async () => {
  const preview = await sample.answer('share.preview');
  const whole = Promise.withResolvers<unknown>();
  // The first request gets a preliminary count of 9,001, the second a promise that the test
  // resolves with 9,000. The different numbers tell which answer is shown. The array has to be
  // empty at the end, which proves that the page asked again by itself.
  const answers = [{ ...preview, qualifying: 9001, preliminary: true }, whole.promise];
  await start({ 'share.preview': () => answers.shift() });
  await go('share');
  await page.getByRole('checkbox', { name: 'I have read' }).check();
  const exports = page.getByRole('button', { name: /^Export/ });
  const enabled = async () => Promise.all((await exports.all()).map((button) => button.isEnabled()));
  // The agreement is already ticked, so it is the preliminary count alone that keeps both exports
  // disabled.
  expect(await enabled()).toEqual([false, false]);
  expect(await page.getByText('qualif').count()).toBe(0);
  whole.resolve({ ...preview, qualifying: 9000 });
  await page.getByText('9,000 matches qualify').waitFor();
  expect(await enabled()).toEqual([true, true]);
  expect(answers).toEqual([]);
});

test('an export leads to the agreement that it lacks, and one that is cancelled asks for nothing more', async () => {
  await start({ 'share.export': () => ({ cancelled: true }) });
  await go('share');
  await window.settled();
  const agreement = page.getByRole('checkbox', { name: 'I have read' });
  const exportButton = page.getByRole('button', { name: /^Export/ }).first();
  await exportButton.click();
  // Without the agreement a click on the export moves the focus to the missing tick and sends no
  // request.
  expect(await agreement.evaluate((box) => box === document.activeElement)).toBe(true);
  expect(asked).not.toContain('share.export');

  await agreement.check();
  asked.length = 0;
  await exportButton.click();
  await window.settled();
  // The list was emptied just before the click, so this also rules out that a cancelled export is
  // followed by another request, such as one for the log.
  expect(asked).toEqual(['share.export']);
});

test('the Cosmo Gate goes with its section, also from under the player', async () => {
  const settings = await sample.answer('cosmo.settings.get');
  let sectionEnabled = true;
  await start({ 'cosmo.settings.get': () => ({ ...settings, sectionEnabled }) });
  await go('cosmo-bosses');
  expect(await current()).toBe('cosmo-bosses');
  sectionEnabled = false;
  // The event says only that the settings have changed. The page has to ask for them again, finds
  // the section off, and must leave the screen that is going away for History.
  await window.push('cosmo:changed', { reason: 'settings', count: 0 });
  await page.locator('[data-screen="cosmo-bosses"]').waitFor({ state: 'detached' });
  expect(await current()).toBe('history');
});

test('another language rebuilds every word and leaves the player and what was just said where they are', async () => {
  await start();
  await page.clock.install();
  // From here the time of the page stands still and moves only through runFor, so the steps up to
  // there use up none of the toast's time.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.getByRole('button', { name: 'Import a capture' }).click();
  const toast = page.locator('.toasts > *');
  await toast.waitFor();
  await go('rating');
  const state = await sample.answer('locale.get');
  await window.push('app:locale', { ...state, data: 'ko', ui: 'ko', drafts: true });
  await page.locator('html[lang="ko"]').waitFor();
  expect([await current(), await title()]).toEqual(['rating', '레이팅']);
  // The toast has to outlive the change of language and last 5,000 milliseconds in all: it is
  // still there after 4,999 and goes with the one that follows.
  await page.clock.runFor(4_999);
  expect(await toast.count()).toBe(1);
  await page.clock.runFor(1);
  await toast.waitFor({ state: 'detached' });
  await page.clock.resume();
  await window.push('app:locale', state);
  await page.locator('html[lang="en"]').waitFor();
  expect(await title()).toBe('Rating');
});
