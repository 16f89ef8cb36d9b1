// Measures how fast the longest fight opens on the page, and how fast its next step is drawn.
import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { BattleLogResult, BattleLogStep, BattleLogView } from '@orvane/shared';
import type { Browser } from 'playwright-core';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { openPage, startBrowser } from '../page/opened-page.ts';
import { sampleAnswers } from '../page/sample-answers.ts';
import type { Measurement } from './measurement.ts';

/** The best of these counts: other programs slow the same computer down for seconds at a time. */
const ROUNDS = 8;
const STEPS_WALKED = 60;
/** More turns than any fight of the sample has. */
const TIMES_AS_LONG = 4;

export async function bench(): Promise<Measurement[]> {
  execFileSync(process.execPath, [fileURLToPath(new URL('../run.mjs', import.meta.url)), 'build']);
  const browser = await startBrowser();
  const sample = sampleAnswers();
  const answer: AnswerRequest = async (channel, request) => {
    const given = await sample.answer(channel, request as never);
    return channel === 'matches.battleLog' ? prolonged(given as BattleLogResult) : given;
  };
  try {
    const opened: number[] = [];
    const walked: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      const times = await playFight(browser, answer);
      opened.push(times.opened);
      walked.push(...times.walked);
    }
    return [
      within('a fight of hundreds of steps: from the click to its picture', 150, Math.min(...opened)),
      within('the next step of a fight: from the key to its picture', 16, median(walked)),
    ];
  } finally {
    sample.close();
    await browser.close();
  }
}

function within(work: string, reference: number, measured: number): Measurement {
  return { work, measured, unit: 'ms', against: 'limit', reference, bar: 1 };
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1]!;
}

/** The same fight again and again, as one. */
function prolonged({ log, ...rest }: BattleLogResult): BattleLogResult {
  if (log === null) return { log, ...rest } as BattleLogResult;
  const turns = log.turns ?? 0;
  const again = (nth: number) =>
    log.steps
      .filter(({ kind }) => (nth === 0 || kind !== 'start') && kind !== 'result')
      .map((step) => ({ ...step, turn: step.turn === null ? null : step.turn + nth * turns }));
  const steps: BattleLogStep[] = Array.from({ length: TIMES_AS_LONG }, (_, nth) => again(nth)).flat();
  const long: BattleLogView = { ...log, steps: steps.map((step, index) => ({ ...step, index })) };
  return { log: long, unavailable: null };
}

const MATCH = 'main > :not([hidden]) ul li button';
const TAB = '[role="tab"][id$="-tab-battle"]';

async function playFight(browser: Browser, answer: AnswerRequest) {
  const { page, settled, close } = await openPage(browser, { answer });
  await page.locator(MATCH).first().click();
  await page.locator(TAB).waitFor();
  await settled();
  const opened = await page.evaluate(openTab, TAB);
  await page.locator('.step').last().waitFor({ state: 'attached' });
  await settled();
  const walked = await page.evaluate(walkSteps, STEPS_WALKED);
  await close();
  return { opened, walked };
}

/** Runs in the page: from the click until the board has been painted. */
async function openTab(tab: string): Promise<number> {
  const painted = () =>
    new Promise<void>((resolve) => {
      requestAnimationFrame(() => setTimeout(resolve));
    });
  const start = performance.now();
  document.querySelector<HTMLElement>(tab)!.click();
  await new Promise<void>((resolve) => {
    const watcher = new MutationObserver(() => {
      if (document.querySelector('.battle-board') === null) return;
      watcher.disconnect();
      resolve();
    });
    watcher.observe(document.body, { childList: true, subtree: true });
  });
  await painted();
  return performance.now() - start;
}

/** Runs in the page: what each key press costs up to the end of its frame, without the wait for that frame. */
async function walkSteps(count: number): Promise<number[]> {
  const times: number[] = [];
  document.querySelector<HTMLElement>('.step__press')!.focus();
  for (let step = 0; step < count; step += 1) {
    const time = await new Promise<number>((resolve) => {
      requestAnimationFrame(() => {
        const start = performance.now();
        const key = { key: 'ArrowRight', bubbles: true, cancelable: true };
        document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key));
        setTimeout(() => resolve(performance.now() - start));
      });
    });
    times.push(time);
  }
  return times;
}
