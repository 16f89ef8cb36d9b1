// The build analyses in a real browser, over a report in which some Champions have a card.
import { type BuildCard, type BuildsReport, coded } from '@orvane/shared';
import { afterAll, expect, test } from 'vitest';
import type { OpenedPage } from '../../tools/page/opened-page.ts';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';
import { accessibilityFaults } from './accessibility.ts';
import { openPage, withBrowser } from './browser.ts';

const sample = sampleAnswers();
afterAll(sample.close);
/**
 * Both tests use this one page, opened once before them, so the cards that the first test leaves
 * open are still open in the second.
 */
let window: OpenedPage;

/**
 * With setId 1 but no set data, the page has only the number to show, which is why the test
 * expects "1. set #1".
 */
const pattern: BuildCard['patterns'][number] = {
  id: '1:nvRateAtk',
  anchor: { setId: 1, set: null, pieces: [{ value: 4, count: 52 }] },
  ring: 'nvRateAtk',
  order: 1,
  n: { all: 52, top: 9 },
  share: { weighted: 0.37, uniform: 0.4, newestAll: 0.4, newestTop: 0.3 },
  niche: null,
  twoPiece: [{ setId: null, set: null, count: 52 }],
  mains: { necklace: [{ stat: 'critRate', count: 50 }], shoes: [] },
};

/**
 * Each gap here has a matching text in the first test: a potential without a name is shown as
 * "potential #20002", an empty attack list as "Basic not recorded", and 12 builds without
 * quartiles as "The range shows from 20 builds." Shares are fractions, so an otherShare of 0.28
 * reads as 28%.
 */
const card: BuildCard = {
  patterns: [
    pattern,
    {
      ...pattern,
      id: 'none',
      anchor: null,
      ring: null,
      order: 2,
      n: { all: 31, top: 0 },
      niche: 'topFavourite',
    },
  ],
  otherShare: 0.28,
  potentials: [
    {
      potentialId: 20001,
      name: 'Keen Edge',
      icon: null,
      count: 110,
      avgLevel: 4.9,
      share: 0.98,
      tier: 'core',
      rising: false,
    },
    {
      potentialId: 20002,
      name: null,
      icon: null,
      count: 50,
      avgLevel: 3.2,
      share: 0.47,
      tier: 'common',
      rising: true,
    },
    {
      potentialId: 20003,
      name: 'Second Wind',
      icon: null,
      count: 20,
      avgLevel: 1.9,
      share: 0.17,
      tier: null,
      rising: false,
    },
  ],
  trajectories: [
    { potentialId: 30001, code: 'AX2', name: 'Rising Arc II', count: 64 },
    { potentialId: 30002, code: 'XXX', name: null, count: 21 },
  ],
  stats: {
    band: 'all',
    n: 12,
    held: 3,
    rows: [
      { stat: 'atk', percent: false, avg: 812.6, p25: null, p75: null },
      { stat: 'crit_rate', percent: true, avg: 0.1534, p25: 0.1, p75: 0.2 },
    ],
  },
  skills: {
    attack: [],
    special: [{ value: 10, count: 91 }],
    hyper: [{ value: 5, count: 97 }],
    modalTuple: { tuple: '10/10/5', share: 0.68 },
  },
  limitBreak: { dist: [{ value: 3, count: 80 }], mode: 3, modeShare: 0.71 },
  sigil: { dist: [{ value: 4, count: 34 }], avg: 4.2 },
  journey: { atCap: false },
  teamedWith: [],
};

async function report(): Promise<BuildsReport> {
  const plain = await sample.answer('builds.get');
  // The units come from the sample answer, which must hold at least three Champions, because the
  // report below takes the indexes 0 to 2.
  const units = plain.champions.map(({ unit }) => unit);
  // The status is given by the caller and not worked out from the players. The effective sample
  // equals the player count, so 12 players read as "now 12.0".
  const champion = (at: number, players: number, status: 'below' | 'thin' | 'full') => ({
    unit: units[at]!,
    players,
    top: at === 0 ? 41 : 0,
    ess: players,
    status,
    tier: null,
    card: status === 'below' ? null : card,
  });
  return {
    ...plain,
    denominators: { ...plain.denominators, dropped: { pieces: 0, board: 2, filler: 0, invariant: 1 } },
    catalog: { ...plain.catalog, source: coded('buildsource.gearTable') },
    champions: [champion(0, 118, 'full'), champion(1, 12, 'thin'), champion(2, 7, 'below')],
  };
}

/**
 * The page's answer function reads this variable at each request, so a test changes what the page
 * gets next by assigning a new report.
 */
let answer: BuildsReport;

withBrowser(async () => {
  // The report must be there before the page opens, since a request for builds.get is answered
  // with whatever this variable holds at that moment.
  answer = await report();
  window = await openPage({
    answer: (channel, request) => (channel === 'builds.get' ? answer : sample.answer(channel, request)),
  });
  await window.page.click('[data-rail] [data-screen="stats"]');
  await window.page.getByRole('tab', { name: 'Builds' }).click();
  await window.page.locator('[data-table="builds"]').waitFor();
});

test('a Champion with enough players opens its card, one without says how far it is', async () => {
  const { page } = window;
  await page
    .getByText('Rows left out: 2 without a live potential board, 1 failing a structural check.')
    .waitFor();
  await page.getByText('7 of 10 players; no card yet').waitFor();
  const thin = '12 players; thin card (full at an effective sample of 30, now 12.0)';
  await page.getByRole('button', { name: `${thin} · show` }).click();
  await page.getByRole('button', { name: '118 players; full card · show' }).click();
  const cards = page.locator('[data-card]');
  expect(await cards.count()).toBe(2);

  // Line breaks and runs of spaces become one space, so the expected words match however the
  // layout wraps them. The first card belongs to the Champion with 118 players.
  const text = (await cards.first().innerText()).replace(/\s+/g, ' ');
  for (const words of [
    '1. set #1 · ring ATK %',
    '2. no set at four pieces · ring no ring main',
    "the top band's favourite",
    'Other builds: 28% of the rows, in no pattern shown.',
    'The range shows from 20 builds.',
    '813',
    '15.34%',
    'potential #20002 Lv 3.2 · 47% · rising',
    'Trajectories: AX2 (Rising Arc II) ×64, XXX ×21',
    'Basic not recorded',
    'Journey below cap on average.',
  ])
    expect(text).toContain(words);

  expect(await accessibilityFaults(page)).toEqual([]);

  await page.getByRole('button', { name: `${thin} · hide` }).click();
  // The card of the 118 players stays open on purpose: the next test looks for its hide button.
  expect(await cards.count()).toBe(1);
});

test('a Champion that another one overtakes keeps its open card and the keyboard', async () => {
  const { page, push, settled } = window;
  const toggle = page.getByRole('button', { name: '118 players; full card · hide' });
  await toggle.focus();
  // toReversed makes a copy, so the Champion with 118 players moves from the first place to the
  // last without a change to the earlier report.
  answer = { ...answer, champions: answer.champions.toReversed() };
  await push('matches:changed', { reason: 'imported', matchIds: [] });
  await settled();
  // The focus must have moved along with the row: a focus that stayed at the old position would be
  // in the first row, and this count would be 0.
  expect(await page.locator('[data-table="builds"] [data-unit]').last().locator('button:focus').count()).toBe(
    1,
  );
  expect(await page.locator('[data-card]').count()).toBe(1);
});
