/*
 * Checks the thresholds that decide what a card claims, with inputs placed on or just beside them.
 * Three seasons and their weights are built once and shared by the tests of weighting and tiers;
 * the swap and potential tests bring their own small tables.
 */
import { expect, test } from 'vitest';
import { swapTest } from './boss-swap.ts';
import { potentialTiers } from './card-potentials.ts';
import { DEFAULT_WEIGHTS, kishEss, provenanceLabel, seasonWeights, tierOf } from './gates.ts';
import type { PotentialShare } from './types.ts';

const seasons = ['S1', 'S2', 'S3'];
/**
 * The seasons go in newest first, so the weights come out right only because `seasonWeights` sorts
 * by `seasonId`.
 */
const weights = seasonWeights(
  seasons.map((seasonKey, seasonId) => ({ seasonKey, seasonId })).toReversed(),
  DEFAULT_WEIGHTS,
);
const bySeason = (...counts: number[]) =>
  new Map(seasons.map((season, index) => [season, counts[index] ?? 0]));

test('an older season weighs half as much, with data or without', () => {
  expect(seasons.map((season) => weights.get(season))).toEqual([0.25, 0.5, 1]);
  // The weighted sum is 7.5 + 10 = 17.5 and the squares add up to 1.875 + 10 = 11.875, so 40 rows
  // are worth 17.5 * 17.5 / 11.875 = 25.79.
  expect(kishEss(bySeason(30, 0, 10), weights)).toBeCloseTo(25.79, 2);
  // Within a single season the weight cancels out, however old the season is.
  expect(kishEss(bySeason(30), weights)).toBe(30);
  expect(kishEss(bySeason(), weights)).toBe(0);
});

// `ess` is handed in, not computed from the counts. 25.8 is enough only together with 40 rows, 9
// rows in S3 push the card back to S1, and [9, 9, 9] stays thin at any `ess` because no season
// reaches 10.
test.each([
  [[30, 0, 10], 25.8, 'established', 'S3', true],
  [[40, 0, 9], 25.8, 'asOf', 'S1', false],
  [[0, 0, 30], 30, 'currentOnly', 'S3', false],
  [[0, 0, 29], 29, 'thin', 'S3', false],
  [[9, 9, 9], 40, 'thin', null, false],
])('%j rows, if they count as %d: %s', (counts, ess, tier, displaySeasonKey, gapped) => {
  const nBySeason = bySeason(...counts);
  const nAll = counts.reduce((sum, count) => sum + count, 0);
  expect(tierOf({ ess, nAll, nBySeason, sourceSeasonsAsc: seasons })).toMatchObject({
    tier,
    displaySeasonKey,
  });
  expect(provenanceLabel(weights, nBySeason, seasons).gapped).toBe(gapped);
});

test('two bosses swap their favourites only when both lose by it', () => {
  const boss = (a: number, b: number, c = 0) =>
    new Map([
      ['A', a],
      ['B', b],
      ['C', c],
    ]);
  // A has 0.75 on boss 1 and 0.2 on boss 2, B has 0.25 and 0.8, so either choice loses 0.55. Boss
  // 3 has 19 rows, one below `swapMinN`.
  const tested = swapTest(
    new Map([
      [2, boss(5, 20)],
      [1, boss(30, 10)],
      [3, boss(10, 9)],
    ]),
  );
  expect(tested).toMatchObject({
    testable: true,
    fired: true,
    pairs: [{ a: 1, b: 2, swap: 0.55, strong: true }],
  });
  expect(tested.bosses.map(({ raidGroupId, n }) => [raidGroupId, n])).toEqual([
    [1, 40],
    [2, 25],
  ]);
  // Boss 2 hardly uses A, but boss 1 uses B nearly as often as boss 2 does.
  const oneLoses = new Map([
    [1, boss(12, 8)],
    [2, boss(1, 10, 9)],
  ]);
  // A drops from 0.6 to 0.05 on boss 2, but B only from 0.5 to 0.4 on boss 1, which is less than
  // `swapStrong`.
  expect(swapTest(oneLoses)).toMatchObject({ testable: true, fired: false });
  expect(swapTest(new Map([[1, boss(30, 10)]]))).toMatchObject({ testable: false, fired: false, pairs: [] });
});

const share = (potenId: number, value: number): Omit<PotentialShare, 'rising'> => ({
  potenId,
  count: 1,
  levelSum: 1,
  share: value,
  firstSeenSeasonId: null,
  newestShare: 0.3,
  prevShare: potenId === 4 ? 0.04 : null,
});

test('a potential that was core stays so at a lower share', () => {
  // 2 and 3 have the same share, between `coreOut` and `coreIn`, so only the previous core tells
  // them apart.
  const shares = [share(4, 0.3), share(3, 0.7), share(2, 0.7), share(1, 0.8)];
  const tiers = potentialTiers({ shares, prevCore: [2], hasPrevSeason: true });
  expect(tiers).toMatchObject({ core: [1, 2], common: [3] });
  expect(tiers.top.map(({ potenId, rising }) => [potenId, rising])).toEqual(
    [1, 2, 3, 4].map((id) => [id, true]),
  );
  const first = potentialTiers({ shares, hasPrevSeason: false });
  expect([first.core, first.common, first.top.some(({ rising }) => rising)]).toEqual([[1], [2, 3], false]);
});

test('a core potential is listed in place of the least taken other one', () => {
  // The shares run from 0.74 down to 0.723, all below `coreIn`, so 17 is core only through
  // `prevCore` and takes the last of 16 places from 15.
  const shares = [...Array(18).keys()].map((id) => share(id, 0.74 - id / 1000));
  const { top, core } = potentialTiers({ shares, prevCore: [17], hasPrevSeason: true });
  expect(core).toEqual([17]);
  expect(top.map(({ potenId }) => potenId)).toEqual([...Array(15).keys(), 17]);
});
