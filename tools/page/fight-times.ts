// How much work the longest fight makes for the page: to open it, and to go one step on.
import type { BattleLogResult } from '@orvane/shared';
import type { Browser } from 'playwright-core';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { openPage } from './opened-page.ts';
import { painted, watchWork } from './page-work.ts';
import { BATTLE_TAB, goToScreen } from './ways.ts';

/** How many steps the measured fight has: three times as many as the longest one of the sample. */
const STEPS = 300;
const STEPS_WALKED = 40;
/** So many steps fill the window. */
const STEPS_SEEN = 8;

interface FightTimes {
  /**
   * The page's work in ms, from the click on the tab until the fight's summary and a window full of steps have been
   * painted.
   */
  opened: number;
  /** The page's work in ms, from the key until the next step has been painted. */
  step: number;
}

export async function fightTimes(browser: Browser, answer: AnswerRequest): Promise<FightTimes> {
  const window = await openPage(browser, {
    answer: async (channel, request) => {
      const given = await answer(channel, request);
      return channel === 'matches.battleLog' ? prolonged(given as BattleLogResult) : given;
    },
  });
  const { page, settled, close } = window;
  await goToScreen(window, 'match');
  const workOf = await watchWork(page);
  const opened = await workOf(() =>
    page.evaluate(painted, { click: BATTLE_TAB, until: '.step__body', count: STEPS_SEEN }),
  );
  await settled();
  await page.locator('.step').first().click();
  await settled();
  const walked = await workOf(() => page.evaluate(walkSteps, STEPS_WALKED));
  await close();
  return { opened, step: walked / STEPS_WALKED };
}

/** The same fight again and again, as one. */
function prolonged(given: BattleLogResult): BattleLogResult {
  if (given.log === null) return given;
  const { steps } = given.log;
  const played = steps.filter(({ kind }) => kind !== 'start' && kind !== 'result');
  const all = steps.slice(0, 1);
  while (all.length < STEPS) all.push(...played);
  return {
    ...given,
    log: { ...given.log, steps: all.slice(0, STEPS).map((step, index) => ({ ...step, index })) },
  };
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
