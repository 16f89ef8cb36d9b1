/*
 * Checks the display rows made from a computed sheet, with one build taken through
 * `unitFromDetail` and `reconstructRanked` before the tests run. Most tests share that unit and
 * its result, and copy them with a spread where they need other values, so a change to the build
 * shifts the expected numbers of several tests. Hand-made results are used where a rounding case
 * needs exact doubles.
 */
import { expect, test } from 'vitest';
import { reconstructRanked } from './ranked-sheet.ts';
import {
  accountFlats,
  contributionLedger,
  inGameFigure,
  journeyRows,
  potentialRows,
  potentialsState,
  statFigure,
  statFigures,
} from './sheet-figures.ts';
import { unitFromDetail } from './sheet-unit.ts';
import { gear, plainGear, statLine, storedUnit, testCatalog, vector } from './test-units.ts';
import type { CombatStatsResult } from './types.ts';

const catalog = testCatalog();
/**
 * Drops the first plain piece, which the weapon below replaces; a seventh piece would raise an
 * issue and leave no result.
 */
const [, ...otherGear] = plainGear();
/**
 * Stat index 2 is flat ATK and 1 is speed, so the weapon gives 300 ATK and 12 speed. The 750 Focus
 * points add 750 × 0.0004 = 0.3 to `eff_rate`.
 */
const unit = unitFromDetail(
  storedUnit({
    favor: 10,
    equipment: [gear('Weapon', 11, 1, statLine(2, 300), statLine(1, 12)), ...otherGear],
    journey: { strength: 1000, vitality: 0, endurance: 0, focus: 750, protection: 0 },
  }),
  { catalog },
);
/**
 * The result is null as soon as the build raises a single issue, so the fixture has to pass every
 * check of ranked play.
 */
const result = reconstructRanked(unit, 'NBT_PVP_RANK_DUAL', catalog).result!;

test('a ranked figure stands beside the full-strength one', () => {
  expect(statFigures(result).map(({ stat, ranked, unscaled }) => [stat, ranked, unscaled])).toEqual([
    ['atk', 713, 4726],
    ['hp', 2898, 16_560],
    ['def', 137, 1244],
    ['spd', 112, 112],
    ['crit_rate', 0.14, 0.14],
    ['crit_dmg', 0.5 + 0.18, 0.5 + 0.18],
    ['eff_rate', 1.3, 1.3],
    ['eff_resist', 0, 0],
  ]);
  expect(statFigure(result, 'atk')).toMatchObject({ identical: false, percent: false, difference: 4013 });
  expect(statFigure(result, 'eff_rate')).toMatchObject({ identical: true, percent: true, difference: 0 });
  const parts = {
    values: {},
    ratedBase: { atk: 1234.9 },
    flat: { atk: 10.2 },
  } as unknown as CombatStatsResult;
  // The sum is floored, not its parts: 1234.9 + 10.2 = 1245.1 gives 1245, where flooring each part
  // first would give 1244. A stat absent from `values` reads as 0.
  expect(statFigure(parts, 'atk')).toMatchObject({ ranked: 0, unscaled: 1245 });
});

test('a full-strength figure that is a whole number is not one too low', () => {
  // As doubles this product falls just short of 1740, so a plain floor would give 1739.
  // `DOUBLE_SLACK` lifts it over the whole number first.
  const ratedBase = { hp: 1500 * (1 + 0.16) };
  expect(ratedBase.hp).toBeLessThan(1740);
  const whole = { values: {}, ratedBase, flat: {} } as unknown as CombatStatsResult;
  expect(statFigure(whole, 'hp')).toMatchObject({ unscaled: 1740 });
});

test('the ledger names every source, with what ranked play counts of it', () => {
  const rows = contributionLedger(result, 'atk');
  const shown = rows.map(({ key, kind, unscaled, ranked, scale }) => [
    key,
    kind,
    Number(unscaled?.toFixed(6)),
    Number(ranked.toFixed(6)),
    scale,
  ]);
  // The two rates multiply: 3330 × 1.05 × 1.06 = 3706.29, plus 630 + 90 + 300 makes 4726.29, shown
  // as 4726. In ranked play 549 × 1.113 = 611.037, plus 63 + 9 + 30 makes 713.037, shown as 713.
  expect(shown).toEqual([
    ['base', 'flat', 240, 240, 1],
    ['level', 'flat', 1990, 199, 0.1],
    ['archive', 'flat', 1100, 110, 0.1],
    ['core', 'subtotal', 3330, 549, null],
    ['primary', 'rate', 0.05, 0.05, 1],
    ['reso', 'rate', 0.06, 0.06, 1],
    ['resoFlat', 'flat', 630, 63, 0.1],
    ['favor', 'flat', 90, 9, 0.1],
    ['equip', 'flat', 300, 30, 0.1],
    ['ta', 'flat', 0, 0, 0],
    ['starLink', 'flat', 0, 0, 0],
    ['total', 'total', 4726, 713, null],
  ]);
  expect(rows.flatMap(({ note }) => note ?? [])).toEqual([
    'Ranked pins level 200; the first Star Link jump point is level 220, and ranked scales Star Link growth by ×0 regardless.',
    'The unscaled total is our floor of ratedBase + flat; the ranked total is the engine’s own exact finalizer.',
  ]);
  expect(contributionLedger({ ...result, breakdown: {} }, 'atk')).toEqual([]);
});

// One bad channel voids all three: 10,000,001 is one above `RAW_MAX`, and a fraction or a negative
// number is refused too.
test.each([
  [vector({ 0: 2500, 2: 30, 3: 4 }), { hp: 2500, atk: 30, def: 4 }],
  [vector({ 3: 10_000_001 }), null],
  [vector({ 3: 2.5 }), null],
  [vector({ 3: -1 }), null],
  [vector({}, 92), null],
  [null, null],
])('the account adds its flat stats only when all are known (%#)', (stats, flats) => {
  expect(accountFlats(stats)).toEqual(flats);
});

test('the in-game figure adds what the account does', () => {
  const flats = { hp: 2500, atk: 30, def: 4 };
  const inGame = statFigures(result).map((figure) => inGameFigure(figure, flats) - figure.unscaled);
  // The order is that of `STAT_KEYS`, with ATK before HP, unlike the account vector. Stats other
  // than these three get nothing from the account.
  expect(inGame).toEqual([30, 2500, 4, 0, 0, 0, 0, 0]);
});

// The most is 1500 points. 1800 keeps its value but its fraction stops at 1, and an unknown value
// has a null fraction, unlike a real 0.
test('Journey points are shown as a part of the most', () => {
  const rows = journeyRows({
    ...unit,
    stellar_archive: { ...unit.stellar_archive, vitality: 1800, endurance: null },
  });
  expect(rows.map(({ key, feeds, value, fraction }) => [key, feeds, value, fraction])).toEqual([
    ['strength', 'ATK', 1000, 1000 / 1500],
    ['vitality', 'HP', 1800, 1],
    ['endurance', 'DEF', null, null],
    ['focus', 'Effect Hit', 750, 0.5],
    ['protection', 'Effect RES', 0, 0],
  ]);
});

// A repeated id is marked as a duplicate whatever its level, so level 0 of 20002 is one.
// `combatEffects` is true just for an active row, which is why that same row has it false.
test('potential rows say what they are to the sheet', () => {
  const board: [number | null, number | null][] = [
    [20002, 1],
    [20002, 0],
    [20001, null],
    [20001, 9],
    [7, 3],
    [null, 1],
  ];
  const potentials = board.map(([potential_id, level]) => ({ potential_id, level }));
  const rows = potentialRows({ ...unit, potentials }, catalog);
  expect(
    rows.map(({ state, label, holdsSheet, combatEffects, duplicate }) => [
      state,
      label,
      holdsSheet,
      combatEffects,
      duplicate,
    ]),
  ).toEqual([
    ['active', 'Level 1', false, true, false],
    ['inactive', 'Level 0 · inactive board row', false, false, true],
    ['unknown', 'Level unknown · holds the sheet', true, false, false],
    ['unmapped', 'Level 9 · not in catalog 012345… · holds the sheet', true, false, true],
    ['unmapped', 'Potential #7 · not in catalog 012345… · holds the sheet', true, false, false],
    ['unmapped', 'Potential id not recorded · not in catalog 012345… · holds the sheet', true, false, false],
  ]);
  // An empty board counts as observed only when the evidence says that potentials were captured.
  expect([potentialsState({ ...unit, potentials }), potentialsState(unit)]).toEqual([
    'observed',
    'observed-empty',
  ]);
  expect(potentialsState({ ...unit, stat_evidence: null })).toBe('not-captured');
});
