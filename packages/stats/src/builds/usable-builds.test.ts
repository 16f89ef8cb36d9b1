/*
 * Runs made-up builds through the checks and the filter together, and compares what the two
 * report. A build starts sound in `unitOf` and a case changes part of it; `check` then makes it a
 * team of one, hands the findings on to `filterBuildRows`, and returns the violations next to the
 * reasons for leaving it out. Further tests pin the limit of the fuse and the reading of stored
 * values.
 */
import type { BuildGear, StoredUnitBuild } from '@orvane/store/types';
import { expect, test } from 'vitest';
import { CRIT_RATE, gearOf, unitOf } from './test-rows.ts';
import type { BoardTeam, BuildUnit } from './types.ts';
import { blowsFuse, checkInvariants, filterBuildRows } from './usable-builds.ts';

const [weapon, ...others] = gearOf(5, CRIT_RATE) as [BuildGear, ...BuildGear[]];
/**
 * The ring also stays in `others`, so `[ring, ...others]` still has six pieces, with the ring
 * twice and no weapon.
 */
const ring = others.at(-1)!;

const check = (unit: BuildUnit) => {
  const team: BoardTeam = {
    server: null,
    raidGroupId: 0,
    entryIndex: 0,
    bossRank: 1,
    band: 'field',
    starChallenge: null,
    characters: [unit],
  };
  const found = checkInvariants([team]);
  const { dropped } = filterBuildRows([team], found);
  return {
    kinds: found.violations.map(({ kind }) => kind),
    dropped: Object.entries(dropped).flatMap(([reason, count]) => (count > 0 ? reason : [])),
  };
};

// The second column follows the order in which the checks run; the third names only the first
// reason to drop. Seven pieces with two weapons also show the hard `duplicate-slot`, yet count
// under `pieces`, because that is asked before `invariant`.
test.each<[Partial<StoredUnitBuild>, string[], string[]]>([
  [{}, [], []],
  [{ level: null }, [], []],
  [{ level: 1 }, [], ['filler']],
  [{ limitBreak: 4, sigil: 8 }, ['stars-range', 'sigil-range'], ['invariant']],
  [{ equipment: others }, [], ['pieces']],
  [{ equipment: [weapon, weapon, ...others] }, ['too-many-pieces', 'duplicate-slot'], ['pieces']],
  [{ equipment: [ring, ...others] }, ['duplicate-slot'], ['invariant']],
  [{ equipment: [{ ...weapon, templateId: null }, ...others] }, ['bad-slot-digit'], ['invariant']],
  [{ equipment: [{ ...weapon, substats: weapon.substats.slice(1) }, ...others] }, ['substat-count'], []],
  [{ skillLevels: [1, null, 2] }, ['skill-level-missing', 'skill-level-missing'], ['invariant']],
  [{ potentials: [] }, [], ['board']],
  [{ potentials: [20001, 40105].map((id) => ({ id, level: 0 })) }, [], ['board']],
  [{ potentials: [{ id: 40105, level: 1 }] }, [], ['board']],
  [
    {
      potentials: [
        { id: 20001, level: 1 },
        { id: 20002, level: null },
      ],
    },
    ['poten-level-missing'],
    ['invariant'],
  ],
  [
    { potentials: [20001, 40105, 40002].map((id) => ({ id, level: 1 })) },
    ['multiple-trajectories'],
    ['invariant'],
  ],
])('a build with %j (%#) shows %j and is dropped for %j', (changes, kinds, dropped) => {
  expect(check(unitOf(changes))).toEqual({ kinds, dropped });
});

test('a substat without its value counts as missing', () => {
  const unit = unitOf();
  unit.equipment[0]!.subStats[0]!.value = null;
  expect(check(unit)).toEqual({ kinds: ['substat-count'], dropped: [] });
});

test('the fuse blows above one in a hundred', () => {
  // 2 of 200 is exactly 0.01 and does not blow it; 3 of 200 is 0.015 and does. Without units
  // nothing is divided, and the answer is false.
  expect([blowsFuse(2, 200), blowsFuse(3, 200), blowsFuse(0, 0)]).toEqual([false, true, false]);
});

test('skill levels are read by position, and unknown stats by their number', () => {
  const strange = {
    ...weapon,
    mainStat: { statId: 8, valueRaw: 1 },
    substats: [{ statId: null, valueRaw: 2 }],
  };
  const unit = unitOf({ equipment: [strange] });
  expect(unit.skillLevels).toEqual({ attack: 5, special: 4, hyper: 3, uniquePassive: 1 });
  expect(unit.equipment[0]).toMatchObject({
    mainStat: { stat: 'nst8' },
    subStats: [{ stat: null, value: 2 }],
  });
});
