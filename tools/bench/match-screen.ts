// Measures how long a player waits for a match to open, for its fight, and for the fight's next step.
import type { Browser } from 'playwright-core';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { fightTimes } from '../page/fight-times.ts';
import { openPage, startBrowser } from '../page/opened-page.ts';
import { painted, watchWork } from '../page/page-work.ts';
import { sampleAnswers } from '../page/sample-answers.ts';
import { type Measurement, withinLimit } from './measurement.ts';

/**
 * How many rounds are measured. The fastest one counts, because other programs slow the same computer down for seconds
 * at a time.
 */
const ROUNDS = 8;

export async function bench(): Promise<Measurement[]> {
  const browser = await startBrowser();
  const sample = sampleAnswers();
  const { answer } = sample;
  try {
    const matches: number[] = [];
    const fights: number[] = [];
    const steps: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      matches.push(await openedMatch(browser, answer));
      const fight = await fightTimes(browser, answer);
      fights.push(fight.opened);
      steps.push(fight.step);
    }
    return [
      within('a match with all its builds, from the click to its picture', 100, matches),
      within('a fight of hundreds of steps, from the click to its steps', 300, fights),
      within('the next step of a fight, from the key to its picture', 16, steps),
    ];
  } finally {
    sample.close();
    await browser.close();
  }
}

function within(work: string, limit: number, times: readonly number[]): Measurement {
  return withinLimit(work, Math.min(...times), limit);
}

async function openedMatch(browser: Browser, answer: AnswerRequest): Promise<number> {
  const window = await openPage(browser, { answer });
  await window.page.locator('.history-row button').first().waitFor();
  await window.settled();
  const workOf = await watchWork(window.page);
  const time = await workOf(() =>
    window.page.evaluate(painted, { click: '.history-row button', until: '.unit-card', count: 1 }),
  );
  await window.close();
  return time;
}
