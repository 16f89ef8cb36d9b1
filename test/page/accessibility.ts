// Asks an automatic check what someone without eyes, hands or full colour sight would miss on a page.
import axe, { type AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';

/**
 * A row that opens something is one button, named in one sentence; its cells stand in another order than the
 * words of the sentence, which this check takes for a mismatch.
 */
const ROWS = { rules: { 'label-content-name-mismatch': { enabled: false } } };

/** One line for each fault, with the elements that have it. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  // Half faded in, a text has too little contrast.
  await page.evaluate(() => document.getAnimations().map((animation) => animation.finish()));
  await page.evaluate(axe.source);
  const { violations } = (await page.evaluate(`axe.run(${JSON.stringify(ROWS)})`)) as AxeResults;
  const faults = violations.map(
    ({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 120)).join(' | ')}`,
  );
  return [...faults, ...(await page.evaluate(tipsForMouseOnly))];
}

/**
 * Runs in the page. Two kinds of tips pass although the keyboard may not reach them: those in the row of a list, which
 * is a `button` and opens a screen that says the same, and those in a fight's `.step`, which are reached once it is
 * selected.
 */
function tipsForMouseOnly(): string[] {
  const reached = 'button, select, summary, label, .step, [data-tips], [tabindex="0"]';
  return [...document.querySelectorAll('[data-tip]')]
    .filter((tip) => tip.checkVisibility() && tip.closest(reached) === null)
    .filter((tip) => tip.querySelector('button, input:enabled') === null)
    .map((tip) => `only a mouse opens the tip of ${tip.outerHTML.slice(0, 120)}`);
}
