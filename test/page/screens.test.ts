// Every screen over the sample data: it complains of nothing, everyone can use it, and no word escapes translation
// or is cut off.
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { ESCAPED_TEXT } from '../../src/main/shots/escaped-text.ts';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { goToScreen, SCREENS } from '../../tools/page/ways.ts';
import { accessibilityFaults } from './accessibility.ts';
import { openPage, withBrowser } from './browser.ts';
import { cutTexts } from './cut-texts.ts';

/**
 * Each screen's test sets this size again at its end, so that the next one does not begin in the
 * enlarged window.
 */
const SIZE = { width: 1280, height: 860 };
/** The narrowest window, high enough that every table is laid out. */
const NARROW = { width: 960, height: 4000 };
/**
 * At twice the size a window has half the room: 1280 by 860 becomes 640 by 430.
 */
const TWICE_ENLARGED = { width: 640, height: 430 };

/**
 * The data stay English while the interface speaks the test language en-XA, whose texts are
 * marked. A text without marks therefore did not come from a catalog.
 */
const sample = sampleAnswers({ localeOverride: { data: 'en', ui: 'en-XA' } });
afterAll(sample.close);
/**
 * Emptied in place before each screen, never replaced, because the listeners below keep pushing
 * into this same array.
 */
const lines: string[] = [];
let window: OpenedPage;
let page: Page;

withBrowser(async () => {
  window = await openPage({ answer: sample.answer });
  page = window.page;
  page.on('console', (line) => line.type() === 'error' && lines.push(line.text()));
  page.on('pageerror', (error) => lines.push(error.message));
});

test.each(SCREENS)('%s', async (screen) => {
  lines.length = 0;
  await goToScreen(window, screen);
  const faults = await accessibilityFaults(page);
  const escaped = await page.evaluate(ESCAPED_TEXT);
  // Column heads hidden by a style at the normal size. This has to be read before the window is
  // made narrow.
  const missing = await page
    .locator('th')
    .evaluateAll((heads) =>
      heads.filter((head) => getComputedStyle(head).display === 'none').map((head) => head.textContent),
    );
  await page.setViewportSize(NARROW);
  await window.settled();
  // A table frame with a tabindex counts as one that must be scrolled sideways. Its table is
  // named, so that a failure tells which one is too wide.
  const sideways = await page
    .locator('.table-frame[tabindex]')
    .evaluateAll((frames) => frames.map((frame) => frame.querySelector('table')?.dataset.table));
  await page.setViewportSize(TWICE_ENLARGED);
  const cut = await page.evaluate(cutTexts);
  await page.setViewportSize(SIZE);
  // All findings are compared at once, so one failing screen shows every kind of fault and not
  // just the first.
  expect({ faults, escaped, missing, sideways, cut, lines }).toEqual({
    faults: [],
    escaped: [],
    missing: [],
    sideways: [],
    cut: [],
    lines: [],
  });
});

/** Runs in the page: writes down what moves up or down by itself. */
function watchMoves(): void {
  const moves: string[] = [];
  const observer = new PerformanceObserver((list) => {
    for (const { sources } of list.getEntries() as LayoutShift[])
      for (const { node, previousRect: before, currentRect: after } of sources)
        if (before.y !== after.y) moves.push(`${node?.textContent?.slice(0, 40)}: ${before.y} to ${after.y}`);
  });
  observer.observe({ type: 'layout-shift' });
  // Shows the words for loading at once, as they are seen on a slow computer.
  const style = new CSSStyleSheet();
  style.replaceSync('.loading { animation: none }');
  document.adoptedStyleSheets.push(style);
  // splice(0) hands over the moves and empties the list, so each call tells only what moved since
  // the call before.
  Object.assign(globalThis, { takeMoves: () => moves.splice(0) });
}

/** Runs in the page: settles when all that it knows by now has been drawn. */
async function drawn(): Promise<void> {
  // A timeout set in an animation frame runs after that frame is drawn. The second round catches
  // what the first one set off.
  for (let frame = 0; frame < 2; frame += 1)
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

interface LayoutShift extends PerformanceEntry {
  sources: { node: Node | null; previousRect: DOMRect; currentRect: DOMRect }[];
}

test.concurrent.each(['en', 'ko'] as const)(
  'what loads moves nothing that already stands there, whichever answer comes last (%s)',
  async (language) => {
    const answers = sampleAnswers({ localeOverride: { data: language, ui: language } });
    const asked = new Set<string>();
    /** The channel whose answer waits until the page has drawn all others. */
    let last: string | undefined;
    // Answers under way on channels other than the last. The last one waits until this is 0 and
    // the page has drawn.
    let others = 0;
    const slow = await openPage({
      width: NARROW.width,
      answer: async (channel, request) => {
        asked.add(channel);
        if (channel === last) {
          while (others > 0) await slow.page.evaluate(drawn);
          await slow.page.evaluate(drawn);
          return answers.answer(channel, request);
        }
        others += 1;
        // Counted down on failure too, otherwise the waiting channel would never be answered.
        return answers.answer(channel, request).finally(() => {
          others -= 1;
        });
      },
    });
    await slow.page.locator('.history-row').first().waitFor();
    await slow.settled();
    await slow.page.evaluate(watchMoves);
    const moved: Record<string, string[]> = {};
    for (const screen of SCREENS) {
      asked.clear();
      await goToScreen(slow, screen);
      // The first visit tells which channels the screen asks. The loop runs over a copy, since the
      // visits inside it add to the set again.
      for (const channel of [...asked]) {
        last = channel;
        // Leaves the screen so that coming back loads it anew. Diagnostics cannot be left for
        // itself, so it takes the way over capture.
        await goToScreen(slow, screen === 'diagnostics' ? 'capture' : 'diagnostics');
        // Throws away the moves made while leaving; only those of the return count.
        await slow.page.evaluate('takeMoves()');
        await goToScreen(slow, screen);
        const moves: string[] = await slow.page.evaluate('takeMoves()');
        if (moves.length > 0) moved[`${screen}, ${channel}`] = moves;
      }
      last = undefined;
    }
    await slow.close();
    answers.close();
    expect(moved).toEqual({});
  },
);

test('a text that bypasses the catalogs is found, also between translated ones', async () => {
  await page.evaluate(() => {
    const line = document.createElement('p');
    line.innerHTML = '⟦Šáṽé⟧ 12 Save all <span data-verbatim>Quillmot</span> <span hidden>Hidden</span>';
    document.querySelector('main')?.append(line);
  });
  // Only the bare words are reported: the marked text, the number, the verbatim name and the
  // hidden word are all passed over.
  expect(await page.evaluate(ESCAPED_TEXT)).toEqual(['Save all ']);
});
