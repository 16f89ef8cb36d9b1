/*
 * Pins the text keys that builds are counted under, along with the ordering and rounding of the
 * counts. Stored tables are keyed by these texts, so a changed expectation here means that keys
 * written earlier no longer match new ones.
 */
import { expect, test } from 'vitest';
import { keyAsc, modalOf, objFromMap, topEntries } from './counts.ts';
import {
  anchorSetOf,
  fillerSetOf,
  parseComboKey,
  setComboKey,
  slotOfEquipId,
  splitComboKey,
} from './gear-keys.ts';
import { percentile, round4, roundScore } from './rounding.ts';
import { trajectoryCode } from './trajectories.ts';

// The slot is the second digit of a nine-digit id: 41 gives 1, the weapon, and 36 gives 6, the
// ring. 901171 is not in the table of short ids and yields digit 0, while digit 7 lies past the
// end of the slot list.
test.each([
  [410_110_101, 'weapon'],
  [360_001_361, 'ring'],
  [901_186, 'necklace'],
  [901_187, 'necklace'],
  [901_171, null],
  [470_000_000, null],
  [null, null],
])('gear %s is worn as %s', (id, slot) => {
  expect(slotOfEquipId(id)).toBe(slot);
});

test.each([
  [41_004, 'XXX'],
  [41_002, 'XX2'],
  [40_799, 'HX99'],
  [40_105, 'BX5'],
  [40_800, '#40800'],
  [20_001, '#20001'],
])('trajectory %i reads %s', (id, code) => {
  expect(trajectoryCode(id)).toBe(code);
});

// Piece 9 belongs to no set and is skipped. Ids are compared as numbers, which puts 5 before 7
// after the larger set 12.
test('sets are named by pieces, then by id', () => {
  const pieces = [1, 2, 3, 4, 9].map((equipId) => ({ equipId, enhance: 0, mainStat: null, subStats: [] }));
  expect(setComboKey(pieces, { 1: 7, 2: 5, 3: 12, 4: 12 })).toBe('12x2+5x1+7x1');
  expect(setComboKey(pieces, {})).toBeNull();
});

test('a combination has an anchor of four pieces, and a second set that is complete', () => {
  const sets = { 2: { needParts: 2 }, 3: { needParts: 2 }, 5: { needParts: 4 }, 6: {} };
  const four = anchorSetOf('5x4+2x2');
  expect(four).toEqual({ setId: 5, pieces: 4 });
  expect(anchorSetOf('3x3+2x3')).toBeNull();
  // Without an anchor both sets of three are complete and the lower id wins. Set 6 has no
  // `needParts`, so it cannot count as complete.
  expect([
    fillerSetOf('5x4+2x2', sets, four),
    fillerSetOf('5x4+2x2', {}, four),
    fillerSetOf('3x3+2x3', sets, null),
    fillerSetOf('5x4+6x2', sets, four),
  ]).toEqual(['2', 'none', '2', 'none']);
  expect(splitComboKey('none|R:none|N:critDmg|S:spd')).toEqual({
    combo: 'none',
    ring: null,
    necklace: 'critDmg',
    shoes: 'spd',
  });
  expect(parseComboKey('5x4+axb+7')).toEqual([{ setId: 5, pieces: 4 }]);
});

test('numbers are ordered as numbers, everything else as text', () => {
  const written = (...keys: string[]) => Object.keys(objFromMap(new Map(keys.map((key) => [key, 1]))));
  // The word makes `objFromMap` sort by text, which puts 10 before 9, but JavaScript objects list
  // integer keys first and in ascending order. Keys such as "g:9" or "1.5" keep the order in which
  // they were written.
  expect(written('10', '9', 'none')).toEqual(['9', '10', 'none']);
  expect(written('g:9', 'g:10')).toEqual(['g:10', 'g:9']);
  expect(written('1.5', '-2')).toEqual(['-2', '1.5']);
  expect(['g:9', '10', 'g:10', '9'].sort(keyAsc)).toEqual(['9', '10', 'g:10', 'g:9']);
});

test('of equal counts the lower key comes first', () => {
  const counts = new Map([
    ['3', 5],
    ['10', 6],
    ['2', 5],
  ]);
  expect(topEntries(counts, 2)).toEqual([
    ['10', 6],
    ['2', 5],
  ]);
  expect(modalOf(counts)).toEqual({ key: '10', count: 6, total: 16, share: 0.375 });
  expect(modalOf(new Map())).toBeNull();
});

// The median of four values lies at rank 0.5 * 3 = 1.5, halfway between 20 and 30. Rounding
// -0.00005 up gives -0, which `toEqual` tells apart from 0.
test('percentiles lie between the closest ranks, and halves are rounded up', () => {
  const values = [10, 20, 30, 40];
  expect([0.25, 0.5, 0.75, 1].map((q) => percentile(values, q))).toEqual([17.5, 25, 32.5, 40]);
  expect(percentile([], 0.5)).toBeNull();
  expect([round4(-0.00005), round4(0.12345), roundScore(12_345_678)]).toEqual([-0, 0.1235, 12_300_000]);
});
