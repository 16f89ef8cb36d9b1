/*
 * Checks `rankedSheet` against fixed figures, for a bare build and for one with stars, sigil and
 * affection.
 */
import { expect, test } from 'vitest';
import { rankedSheet } from './sheet.ts';
import type { Build } from './types.ts';

/**
 * `account` needs its entries even when they are 0: a missing rate would turn the stats into NaN.
 */
const bare: Build = {
  templateId: 1001,
  limitBreak: 0,
  sigil: 0,
  favor: 1,
  skillLevels: [],
  journey: [0, 0, 0, 0, 0],
  potentials: [],
  gear: [],
  account: new Array(93).fill(0),
};

test.each<[Partial<Build>, atk: number, hp: number, def: number]>([
  [{}, 551, 2844, 132],
  [{ limitBreak: 3, sigil: 7, favor: 60 }, 717, 3482, 175],
])('Alder built with %o fights with the stats worked out by hand', (build, atk, hp, def) => {
  expect(rankedSheet({ ...bare, ...build })).toMatchObject({ atk, hp, def, spd: 100 });
});
