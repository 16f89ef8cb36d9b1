// The pieces of the kit in a real browser: tips by mouse and keyboard, tabs, and an automatic accessibility check.
import type { Page } from 'playwright-core';
import { afterAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { galleryFiles } from '../../tools/page/gallery/files.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { accessibilityFaults } from './accessibility.ts';
import { openPage, withBrowser } from './browser.ts';

const sample = sampleAnswers();
afterAll(sample.close);
const asked: string[] = [];
let page: Page;

withBrowser(async () => {
  const answer: AnswerRequest = (channel, request) => {
    asked.push(channel);
    return sample.answer(channel, request);
  };
  const opened = await openPage({ answer, files: await galleryFiles() });
  page = opened.page;
  await page.locator('.unit-tile').first().waitFor();
  await opened.settled();
});

/** What the open tip says and whether it is pinned; null while there is none. */
async function shown(): Promise<string | null> {
  const [text] = await page.locator('.tip').allInnerTexts();
  if (text === undefined) return null;
  const pinned = await page.locator('.tip[data-pinned="true"]').count();
  return text.replaceAll(/\s*\n\s*/g, ', ') + (pinned ? ' (pinned)' : '');
}
const WORD = 'Linden, Crit rate 28%, Chance stats at this step.';

beforeEach(async () => {
  await page.keyboard.press('Escape');
  await page.mouse.move(0, 0);
  await scrollTo('#word');
});

/** Scrolls before a test clicks. A click that scrolls by itself would close the tip one frame later. */
async function scrollTo(selector: string): Promise<void> {
  await page.locator(selector).scrollIntoViewIfNeeded();
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
}

test('a tip opens where the mouse rests, and the next one at once', async () => {
  await page.clock.install();
  // Also after a failure, because the other tests would wait forever for a stopped clock.
  onTestFinished(() => page.clock.resume());
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.hover('#word');
  await page.clock.runFor(249);
  expect(await shown()).toBeNull();
  await page.clock.runFor(1);
  expect(await shown()).toBe(WORD);
  await page.hover('#debuff');
  expect(await shown()).toMatch(/^Burn, 2 turns left/);
  await page.mouse.move(0, 0);
  expect(await shown()).toBeNull();
  await page.clock.runFor(399);
  await page.hover('#word');
  expect(await shown()).toBe(WORD);
  await page.mouse.move(0, 0);
  await page.clock.runFor(400);
  await page.hover('#word');
  expect(await shown()).toBeNull();
});

test('what a key scrolls under the resting mouse opens no tip until the mouse moves', async () => {
  const { x, y } = (await page.locator('#word').boundingBox())!;
  const scroll = (by: number) =>
    page.evaluate((top) => {
      let scroller = document.querySelector('#word')!.parentElement!;
      while (scroller.scrollHeight <= scroller.clientHeight) scroller = scroller.parentElement!;
      scroller.scrollBy(0, top);
    }, by);
  await scroll(300);
  await page.mouse.move(x + 5, y + 5);
  await page.keyboard.press('ArrowUp');
  await scroll(-300);
  await page.locator('#word:hover').waitFor();
  await page.waitForTimeout(300);
  expect(await shown()).toBeNull();
  await page.mouse.move(x + 6, y + 5);
  await page.locator('.tip').waitFor();
  expect(await shown()).toBe(WORD);
});

test('a click pins a tip until the next one, a click elsewhere or Escape', async () => {
  await page.click('#word');
  await page.hover('#debuff');
  expect(await shown()).toBe(`${WORD} (pinned)`);
  await page.click('.tip');
  expect(await shown()).toBe(`${WORD} (pinned)`);
  await page.click('#debuff');
  expect(await shown()).toMatch(/^Burn.*pinned/);
  await page.click('#debuff');
  expect(await shown()).toBeNull();
  await page.click('#word');
  await page.mouse.click(2, 2);
  expect(await shown()).toBeNull();
  await page.click('#word');
  await page.keyboard.press('Escape');
  expect(await shown()).toBeNull();
});

test('a tip stays open where it finds room only over its trigger', async () => {
  const size = page.viewportSize()!;
  await page.setViewportSize({ width: size.width, height: 120 });
  await scrollTo('#debuff');
  await page.hover('#debuff');
  await page.locator('.tip').waitFor();
  const [trigger, tip] = await Promise.all(
    ['#debuff', '.tip'].map((name) => page.locator(name).boundingBox()),
  );
  const covered = { x: trigger!.x + 2, y: Math.max(trigger!.y, tip!.y) + 4 };
  await page.mouse.move(covered.x, covered.y);
  await page.mouse.move(covered.x + 1, covered.y);
  expect(await shown()).toMatch(/^Burn/);
  await page.setViewportSize(size);
});

test('a click on a control works the control; only a trigger that says so pins its tip as well', async () => {
  await page.click('#row button');
  expect(await shown()).toBeNull();
  await page.click('#mark button');
  expect(await shown()).toBe('A control that explains itself. (pinned)');
});

test('an open tip follows what its trigger says, and closes with it', async () => {
  await page.click('#debuff');
  const before = await shown();
  await page.evaluate(() =>
    document.querySelector<HTMLElement>('#debuff')!.setAttribute('data-tip-meta', 'over'),
  );
  await expect.poll(shown).toMatch(/^Burn, over, Takes/);
  expect(before).not.toBe(await shown());
  await page.evaluate(() => document.querySelector('#debuff')!.removeAttribute('data-tip'));
  await expect.poll(shown).toBeNull();
});

test('the keyboard opens a tip by reaching its trigger and closes it by leaving', async () => {
  await page.focus('#row button');
  await page.keyboard.press('Tab');
  expect(await shown()).toBe('A control that explains itself.');
  await page.mouse.wheel(0, 40);
  await expect.poll(shown).toBe('A control that explains itself.');
  await page.keyboard.press('Shift+Tab');
  expect(await shown()).toBe('A row with a control.');
  await page.focus('.readout[data-tip]');
  expect(await shown()).not.toBeNull();
});

/** What the open tip says after each key. */
async function walk(keys: readonly string[]): Promise<(string | null)[]> {
  const said: (string | null)[] = [];
  for (const key of keys) {
    await page.keyboard.press(key);
    said.push(await shown());
  }
  return said;
}

test('Tab reaches one row of a table that explains its rows, and arrow keys the others', async () => {
  const place = (at: number) => `Place ${at} of the roster.`;
  await page.locator('[data-table="units"] thead button').last().focus();
  expect(await walk(['Tab', 'ArrowDown', 'ArrowRight', 'ArrowUp', 'Shift+Tab', 'Tab'])).toEqual(
    [1, 2, 3, 2, null, 2].map((at) => at && place(at)),
  );
});

test('a group of tips is one stop of Tab, and a control tells those that it holds', async () => {
  const more = (word: string) => `${word}, More about ${word}.`;
  await page.focus('#mark button');
  expect(await walk(['Tab', 'Tab', 'ArrowLeft', 'ArrowDown', 'Enter', 'Escape', 'Shift+Tab'])).toEqual([
    'Burn, Told by the card.',
    more('One'),
    more('One'),
    more('Two'),
    `${more('Two')} (pinned)`,
    null,
    'Burn, Told by the card.',
  ]);
  const stops = () => page.locator('#group [tabindex="0"]').allInnerTexts();
  expect(await stops()).toEqual(['Two']);
});

test('arrow keys move through the tabs, and Tab from there into the panel', async () => {
  const focused = () => page.evaluate(() => document.activeElement?.id);
  await page.focus('[role="tab"]');
  await page.keyboard.press('ArrowLeft');
  expect(await focused()).toBe('gallery-tab-none');
  expect(await page.getAttribute('[aria-selected="true"]', 'aria-controls')).toBe('gallery-panel-none');
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('gallery-panel-none');
});

test('choosing a tab or a view moves none of those beside it', async () => {
  for (const row of ['.tabs', '.switch']) {
    const choices = page.locator(row).first().locator('button');
    const places = () => choices.evaluateAll((all) => all.map((one) => one.getBoundingClientRect().x));
    await choices.first().click();
    const before = await places();
    await choices.last().click();
    expect(await places()).toEqual(before);
  }
});

test('a choice can be seen under a contrast theme of the system too', async () => {
  await page.emulateMedia({ forcedColors: 'active' });
  const surface = (choice: string) =>
    page
      .locator(choice)
      .first()
      .evaluate((element) => getComputedStyle(element).backgroundColor);
  const [chosen, other] = [
    await surface(':checked[type="radio"]'),
    await surface('[type="radio"]:not(:checked)'),
  ];
  await page.emulateMedia({ forcedColors: 'none' });
  expect(chosen).not.toBe(other);
});

test('a table is sorted by keyboard, and the head keeps the focus', async () => {
  const table = page.locator('[data-table="units"]');
  const fielded = async () => (await table.locator('td:nth-child(2)').allInnerTexts()).map(Number);
  const sorts = () =>
    table.locator('th').evaluateAll((heads) => heads.map((head) => head.getAttribute('aria-sort')));
  const received = await fielded();
  await table.locator('[data-sort="fielded"] button').focus();
  await page.keyboard.press('Enter');
  expect(await sorts()).toEqual([null, 'descending', null, null, null]);
  expect(await fielded()).toEqual(received.toSorted((a, b) => b - a));
  await page.keyboard.press('Space');
  expect(await sorts()).toEqual([null, 'ascending', null, null, null]);
  expect(await fielded()).toEqual(received.toSorted((a, b) => a - b));
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Fielded');
  await table.locator('[data-sort="unit"] button').click();
  expect(await sorts()).toEqual(['ascending', null, null, null, null]);
});

test('a fault stays inside its boundary, and that of the Cosmo Gate tells nothing but a code', async () => {
  const lines: string[] = [];
  page.on('console', (line) => line.type() === 'error' && lines.push(line.text()));
  await page.click('text=Break a screen');
  const alert = page.getByRole('alert').filter({ hasText: 'a screen broke' });
  expect(await alert.innerText()).toContain('This screen could not be shown: a screen broke');
  expect(lines).toEqual([
    expect.stringMatching(/^renderer: a render error was caught Error: a screen broke/),
  ]);
  await page.locator('.failure', { has: alert }).getByText('Try again').click();
  await page.getByText('Break a screen').waitFor();

  await page.click('text=Break a Cosmo Gate view');
  await page.getByText('This Cosmo Gate page could not be shown.').waitFor();
  await expect.poll(() => asked.filter((channel) => channel === 'cosmo.renderError')).toHaveLength(1);
  expect(await page.getByText('view broke').count()).toBe(0);
  expect(lines).toHaveLength(1);
});

test('no piece has an accessibility fault, in neither theme', async () => {
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.emulateMedia({ colorScheme: 'light' });
  expect(await accessibilityFaults(page)).toEqual([]);
});
