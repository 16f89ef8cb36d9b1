// How much work the statistics of thousands of matches make for the page: another order of a table, another side.
import type { CompositionRow, StatsReport } from '@orvane/shared';
import type { Browser } from 'playwright-core';
import type { AnswerRequest } from '../../src/main/shell/shell.ts';
import { openPage } from './opened-page.ts';
import { watchWork } from './page-work.ts';

/** So many teams were met in 10,000 matches of the sample. */
const TEAMS = 2_000;
const CLICKS = 8;

const HEAD = '[data-table="compositions"] [data-sort="winRate"] button';

export interface TableTimes {
  /** From the click on a head until the rows have been painted in their new order, in ms. */
  sorted: number;
  /** From the click on the other side until its tables have been painted, in ms. */
  switched: number;
}

export async function tableTimes(browser: Browser, answer: AnswerRequest): Promise<TableTimes> {
  const { page, settled, close } = await openPage(browser, {
    answer: async (channel, request) => {
      const given = await answer(channel, request);
      return channel === 'stats.get' ? withTeams(given as StatsReport) : given;
    },
  });
  await page.click('[data-rail] [data-screen="stats"]');
  await settled();
  const workOf = await watchWork(page);
  const quickest = async (button: string) => {
    const times: number[] = [];
    for (let click = 0; click < CLICKS; click += 1) {
      times.push(await workOf(() => page.evaluate(clickAndPaint, button)));
      await settled();
    }
    return Math.min(...times);
  };
  const switched = await quickest('.switch [aria-pressed="false"]');
  await page.locator(HEAD).scrollIntoViewIfNeeded();
  await settled();
  const sorted = await quickest(HEAD);
  await close();
  return { sorted, switched };
}

/** The report as if its units had been fielded in every team of four. */
function withTeams(report: StatsReport): StatsReport {
  const units = report.units.opponent.rows;
  const rows: CompositionRow[] = [];
  for (let team = 0; team < TEAMS; team += 1) {
    const [wins, losses] = [team % 7, team % 11];
    rows.push({
      units: [0, 1, 2, 3].map((at) => units[(team * (at + 1) + at) % units.length]!),
      count: wins + losses,
      wins,
      losses,
      winRate: wins + losses === 0 ? null : wins / (wins + losses),
    });
  }
  const compositions = Object.fromEntries(
    Object.entries(report.compositions).map(([side, usage]) => [side, { ...usage, rows }]),
  ) as StatsReport['compositions'];
  return { ...report, compositions };
}

/** Runs in the page. */
async function clickAndPaint(button: string): Promise<void> {
  document.querySelector<HTMLElement>(button)!.click();
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}
