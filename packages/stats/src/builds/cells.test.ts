/*
 * Runs teams of made-up units through the build statistics and checks the resulting numbers. The
 * first tests call the helpers for scores and team lists directly, the next ones check the cells
 * made from teams, and the last feeds such cells into the cards. A small factory supplies a usable
 * team, and each test overrides only the fields that matter to it. Many expected values are plain
 * products of row counts, so a change to a fixture usually changes them too.
 */
import { expect, test } from 'vitest';
import { computeCharacterBuilds } from './cards.ts';
import { bandStatsOf, computeCosmoBuilds, topComps } from './cells.ts';
import { ATK_RATE, CRIT_RATE, gearOf, setContext, unitOf } from './test-rows.ts';
import type { BuildUnit, UsableTeam } from './types.ts';

const team = (
  raidGroupId: number | null,
  unit: BuildUnit,
  changes: Partial<UsableTeam> = {},
): UsableTeam => ({
  server: null,
  raidGroupId,
  entryIndex: 0,
  bossRank: 1,
  band: 'field',
  starChallenge: null,
  characters: [unit],
  usable: [unit],
  ...changes,
});
/**
 * The entries all point to the same object, so changing one would change them all. Variants are
 * therefore cloned before they are repeated or edited.
 */
const times = <Value>(count: number, value: Value): Value[] => Array.from({ length: count }, () => value);

test('scores need company for a median, and challenges say how hard the season was', () => {
  // Out of order on purpose. The middle value is 34,567,890, which is expected as 34,600,000,
  // rounded to three significant digits. With one score fewer, only n is left.
  const scores = [56_789_012, 12_345_678, 23_456_789, 45_678_901, 34_567_890];
  expect(bandStatsOf(scores.slice(1), [], 'stage')).toEqual({ n: 4 });
  expect(bandStatsOf(scores, [3, 1, 3], 'stage')).toEqual({
    n: 5,
    medianScore: 34_600_000,
    scoreRange: [12_300_000, 56_800_000],
    stageMix: { 1: 1, 3: 2 },
    medianStage: 3,
  });
  // The highest modifier is reported even without a single score.
  expect(bandStatsOf([], [3, 7], 'modifier')).toEqual({ n: 0, modifierMax: 7 });
  expect(bandStatsOf([], [3], 'none')).toEqual({ n: 0 });
});

test('only teams that recur are listed, eight at most', () => {
  // Odd ids get 3 appearances and even ids 2. That makes nine recurring teams, so id 8, last among
  // the ties, falls outside the eight that are listed.
  const counts = new Map([...Array(9).keys()].map((id) => [`${id},1001`, 2 + (id % 2)]));
  const { comps, otherCount } = topComps(counts.set('7', 1));
  expect(comps.map(({ units, count }) => [units[0], count])).toEqual([
    [1, 3],
    [3, 3],
    [5, 3],
    [7, 3],
    [0, 2],
    [2, 2],
    [4, 2],
    [6, 2],
  ]);
  expect(otherCount).toBe(1);
});

test('a unit needs appearances for its builds to show, and a band needs rows', () => {
  const [shown, hidden] = [{ ...unitOf(), slug: 'ann' }, unitOf({ templateId: 1002 })];
  const teams = [
    ...times(4, team(1, shown, { band: 'top' })),
    ...times(20, team(1, shown)),
    ...times(9, team(1, hidden)),
    team(null, shown),
    team(1, shown, { usable: [] }),
  ];
  // Of the 35 teams, the one without a boss is not counted, which leaves 34. The one with no
  // usable unit is counted but adds no presence, so "ann" has 4 + 20 = 24 rows. Her 4 top rows are
  // too few for a band of their own.
  const [cell, ...others] = computeCosmoBuilds({ asia: teams }, { seasonId: 1016, view: 'overall' });
  expect(others).toEqual([]);
  expect(cell).toMatchObject({
    era: 'modifier',
    scoreOnly: false,
    teamCount: 34,
    hiddenUnits: 1,
    presence: { 'g:1001': { all: 24, top: 4 }, 'g:1002': { all: 9, top: 0 } },
  });
  expect(cell?.units.map(({ key, slug, bands }) => [key, slug, Object.keys(bands)])).toEqual([
    ['g:1001', 'ann', ['all', 'field']],
  ]);
});

test('a block counts tiers, levels, bounded Journey points and whole sets of substats', () => {
  const potentials = [20001, 40105, 40002].map((id) => ({ id, level: 1 }));
  const full = unitOf({ journey: { strength: 1600, focus: -5 }, level: 60, potentials });
  const unnamed = structuredClone(full);
  unnamed.equipment[0]!.subStats[0]!.stat = null;
  const untold = structuredClone(full);
  untold.equipment[0]!.subStats[0]!.value = null;
  untold.equipment[0]!.enhance = null;
  // The unit stands twice among the characters but once in usable, so each team must add one row
  // and must not list the unit as its own teammate.
  const twin = team(1, full, { characters: [full, full, unitOf({ templateId: 1002 })] });
  const itemInfo = { [full.equipment[0]!.equipId!]: { tier: 2 } };
  const context = { seasonId: 1014, view: 'asia', itemInfo };
  const [cell] = computeCosmoBuilds(
    { asia: [...times(5, twin), team(1, unnamed), team(1, untold)] },
    context,
  );
  // Seven units with six pieces each give 42 pieces, one of which has no enhance level, hence 41.
  // The units with an unnamed stat or a missing value drop out of the substats entirely, leaving
  // 5. Strength is cut from 1600 to 1500, and 7 * 1500 is 10,500.
  expect(cell?.units[0]?.bands.all).toMatchObject({
    n: 7,
    unitLevel: { sum: 420, n: 7 },
    tier2: { count: 7, of: 42 },
    enhance: { sum: 615, n: 41 },
    substats: { n: 5, totals: { hp: 300 }, lines: { hp: 30 } },
    potentials: { 20001: { count: 7, levelSum: 7 } },
    trajectories: { 40002: 7 },
    journey: { n: 7, sum: { strength: 10_500, vitality: 0, endurance: 0, focus: 0, protection: 0 } },
    coUnits: { 1002: 5 },
  });
});

test('builds that belong to one boss are told from those used everywhere', () => {
  const first = unitOf({ potentials: [20001, 40105].map((id) => ({ id, level: 1 })) });
  const second = unitOf({
    equipment: gearOf(8, ATK_RATE),
    potentials: [20001, 41002].map((id) => ({ id, level: 1 })),
  });
  // The first build has 40 of 50 rows on boss 11 and 5 of 25 on boss 12, and the second has the
  // reverse shares. Each favourite thus falls from 0.8 to 0.2 on the other boss, a swap of 0.6.
  const teams = [
    ...times(40, team(11, first)),
    ...times(10, team(11, second)),
    ...times(5, team(12, first)),
    ...times(20, team(12, second, { band: 'top' })),
  ];
  const itemToSet = Object.fromEntries(
    [...gearOf(5, CRIT_RATE), ...gearOf(8, ATK_RATE)].map(({ templateId, setId }) => [templateId, setId!]),
  );
  const cells = computeCosmoBuilds({ asia: teams }, { seasonId: 1020, view: 'overall', itemToSet });
  const seasons = [1019, 1020].map((seasonId) => ({
    seasonKey: `S${seasonId}`,
    seasonId,
    sourceCapturedAt: null,
  }));
  const { docs } = computeCharacterBuilds(
    seasons.flatMap((season) => cells.map((cell) => ({ ...cell, ...season }))),
    { sets: setContext.sets },
  );
  // The votes fit season weights that add up to 1.5 and a top row that counts as three: (10 + 20 *
  // 3) * 1.5 = 105 and 45 * 1.5 = 67.5.
  expect(docs[0]?.patterns.map(({ id, vote, niche, nicheRef }) => [id, vote, niche, nicheRef])).toEqual([
    ['set:8|ring:nvRateAtk', 105, null, undefined],
    ['set:5|ring:critRate', 67.5, 'bossSpecific', { raidGroupId: 11, seasonKey: 'S1020' }],
  ]);
  // Both seasons hold the same rows, but n is 50 and not 100 because only the newest testable
  // season is split. The empty object asks for a second entry without saying what it holds.
  expect(docs[0]?.trajectoryBossSplit).toMatchObject({
    seasonKey: 'S1020',
    byBoss: {
      11: { n: 50, top: [{ code: 'BX5' }, { code: 'XX2' }] },
      12: { n: 25, top: [{ code: 'XX2' }, {}] },
    },
  });
});
