// How much work the longest fight makes for the page: to open it, and to go one step on.
import type { BattleLogResult, BattleLogStep } from '@orvane/shared';
import type { Browser, CDPSession } from 'playwright-core';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { openPage } from './opened-page.ts';

/** More turns than any fight of the sample has. */
const TIMES_AS_LONG = 4;
const STEPS_WALKED = 40;

const MATCH = 'main > :not([hidden]) ul li button';
const TAB = '[role="tab"][id$="-tab-battle"]';

export interface FightTimes {
  /** From the click on the tab until the fight has been painted, in ms. */
  opened: number;
  /** From the key until the next step has been painted, in ms. */
  step: number;
}

/** Counts the time for which the page's thread worked: what else runs on the computer does not count. */
export async function fightTimes(browser: Browser, answer: AnswerRequest): Promise<FightTimes> {
  const { page, settled, close } = await openPage(browser, {
    answer: async (channel, request) => {
      const given = await answer(channel, request);
      return channel === 'matches.battleLog' ? prolonged(given as BattleLogResult) : given;
    },
  });
  await page.locator(MATCH).first().click();
  await page.locator(TAB).waitFor();
  await settled();
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const opened = await workOf(devtools, () => page.evaluate(openTab, TAB));
  await page.locator('.step').last().waitFor({ state: 'attached' });
  await settled();
  await page.locator('.step').first().click();
  const walked = await workOf(devtools, () => page.evaluate(walkSteps, STEPS_WALKED));
  await close();
  return { opened, step: walked / STEPS_WALKED };
}

/** For how many ms the page's thread worked meanwhile. */
async function workOf(devtools: CDPSession, act: () => Promise<void>): Promise<number> {
  const worked = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  const before = await worked();
  await act();
  return (await worked()) - before;
}

/** The same fight again and again, as one. */
function prolonged(given: BattleLogResult): BattleLogResult {
  if (given.log === null) return given;
  const { steps, turns } = given.log;
  const again = (nth: number): BattleLogStep[] =>
    steps
      .filter(({ kind }) => (nth === 0 || kind !== 'start') && kind !== 'result')
      .map((step) => ({ ...step, turn: step.turn === null ? null : step.turn + nth * (turns ?? 0) }));
  const all = Array.from({ length: TIMES_AS_LONG }, (_, nth) => again(nth)).flat();
  return { ...given, log: { ...given.log, steps: all.map((step, index) => ({ ...step, index })) } };
}

/** Runs in the page: done when the board has been painted. */
async function openTab(tab: string): Promise<void> {
  document.querySelector<HTMLElement>(tab)!.click();
  await new Promise<void>((resolve) => {
    const watcher = new MutationObserver(() => {
      if (document.querySelector('.battle-board') === null) return;
      watcher.disconnect();
      resolve();
    });
    watcher.observe(document.body, { childList: true, subtree: true });
  });
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

/** Runs in the page: one key in each frame. */
async function walkSteps(count: number): Promise<void> {
  for (let step = 0; step < count; step += 1)
    await new Promise((resolve) =>
      requestAnimationFrame(() => {
        const key = { key: 'ArrowRight', bubbles: true, cancelable: true };
        document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key));
        setTimeout(resolve);
      }),
    );
}
