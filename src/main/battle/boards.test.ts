/*
 * Feeds snapshots to a `BoardTracker` and checks the boards it returns, from the side of either
 * team. Each tracker starts from a fight that lists units 1 and 2 for Ateam and 6 and 7 for Bteam,
 * and carries its last board into the next call, so the order of calls within a test matters. The
 * last test checks `foldBuffs` alone.
 */
import { createCatalog } from '@orvane/catalog';
import { expect, test } from 'vitest';
import { createCatalogView } from '../catalog/catalog-view.ts';
import { BoardTracker, foldBuffs } from './boards.ts';
import { sidesFor } from './sides.ts';
import { breakSkillBlock, buff, fightOf, snapshot, stateOf } from './test-fight.ts';

const view = createCatalogView(createCatalog('en'));
const trackerFor = (selfTeam: 'Ateam' | 'Bteam') => {
  return new BoardTracker(fightOf([]).units, sidesFor(selfTeam), view);
};

test('a unit that its team no longer shows has fallen, and keeps what it was', () => {
  const boards = trackerFor('Ateam');
  expect(boards.board.self).toMatchObject({
    hp: 0,
    maxHp: 0,
    units: [{ unitId: 1, hp: 1000 }, { unitId: 2 }],
  });
  // Cooldowns are matched to skills by slot, so the skill in slot 1 gets the 4.
  const burning = stateOf(2, { buffs: [buff(10)], extraTurn: { token: 1, turn: 1 }, skillCooldowns: [0, 4] });
  const before = boards.advance([snapshot('Ateam', [stateOf(1), burning], { teamHp: 70, teamMaxHp: 80 })]);
  expect(before.self).toMatchObject({ hp: 70, maxHp: 80 });
  // A team maximum of 1 counts as not told, so the units are summed: 400 + 0 HP of 1000 + 1000,
  // since a fallen unit keeps its maximum.
  const after = boards.advance([snapshot('Ateam', [stateOf(1, { hp: 400 })], { teamMaxHp: 1 })]);
  expect(after.self).toMatchObject({ hp: 400, maxHp: 2000 });
  expect(after.self.units[1]).toEqual({
    ...before.self.units[1],
    alive: false,
    hp: 0,
    gauge: 0,
    gaugeRank: 0,
    buffs: [],
    extraTurn: false,
  });
  expect(after.self.units[1]).toMatchObject({
    toughness: 3,
    skills: [{ slot: 1, skillId: 201, cooldown: 4 }],
  });
});

test('a board stays as it was while the next one is made', () => {
  const boards = trackerFor('Bteam');
  const both = (hp: number) => [
    snapshot('Ateam', [stateOf(1, { hp }), stateOf(2)]),
    snapshot('Bteam', [stateOf(6), stateOf(7)]),
  ];
  const first = boards.advance(both(900));
  expect(boards.advance(both(900))).toEqual(first);
  const second = boards.advance(both(800));
  expect(second.opponent.units[0]).toMatchObject({ unitId: 1, hp: 800 });
  expect(first.opponent.units[0]).toMatchObject({ hp: 900 });
  // No snapshot is involved, so the team's HP stay at 2000 although unit 6 drops to 0.
  const third = boards.fall(6);
  expect(third.self).toMatchObject({ hp: 2000, units: [{ alive: false, hp: 0 }, { alive: true }] });
  expect(third.opponent).toEqual(second.opponent);
  // Unit 6 is no longer alive, so a second fall changes nothing.
  expect(boards.fall(6)).toEqual(third);
});

test('units that join later stand on the side that first showed them', () => {
  const boards = trackerFor('Ateam');
  // Unit 7 is missing from the snapshot and falls. Unit 8 comes first in it but is added behind
  // the units already on the board.
  const { opponent } = boards.advance([snapshot('Bteam', [stateOf(8), stateOf(6)])]);
  expect(opponent.units.map(({ unitId, alive }) => [unitId, alive])).toEqual([
    [6, true],
    [7, false],
    [8, true],
  ]);
  // Ateam now shows unit 8 too, but `lateUnits` keeps the side stored first.
  boards.advance([snapshot('Ateam', [stateOf(8), stateOf(3)])]);
  expect([...boards.lateUnits]).toEqual([
    [8, 'opponent'],
    [3, 'self'],
  ]);
});

test('a Break Skill stays on the board until it is shown anew, with its domain while that is open', () => {
  const boards = trackerFor('Ateam');
  const shown = (changes: object) =>
    boards.advance([snapshot('Ateam', [], { breakSkill: { ...breakSkillBlock(5, 104), ...changes } })]).self;
  const open = shown({ domainId: 104, domainTurns: 2 });
  expect(open.breakSkill).toEqual({
    unitId: 5,
    skillId: 104,
    points: 3,
    cooldown: 0,
    uses: 0,
    domain: { id: 104, name: 'Twilight Field', turnsLeft: 2 },
  });
  expect(boards.advance([snapshot('Ateam', [])]).self.breakSkill).toEqual(open.breakSkill);
  // A domain needs both an id and turns left to count as open; here only the id is given.
  expect(shown({ domainId: 104 }).breakSkill?.domain).toBeNull();
  // The catalog knows no such domain.
  expect(shown({ domainId: 199, domainTurns: 1 }).breakSkill?.domain).toEqual({
    id: 199,
    name: null,
    turnsLeft: 1,
  });
});

test('buffs of one id are one, from the caster who came last', () => {
  // For buff 10 the barriers add up to 20 + 5 = 25, while turns and level are each the highest
  // seen. The third entry was applied on turn 4 like the second, and only a later turn replaces
  // the caster, so unit 2 stays.
  const buffs = [
    buff(10, { casterUnitId: 1, appliedTurn: 3, turnsLeft: 1, barrier: 20 }),
    buff(11),
    buff(10, { casterUnitId: 2, appliedTurn: 4, turnsLeft: 3, barrier: 5 }),
    buff(10, { casterUnitId: 6, appliedTurn: 4, level: 2 }),
  ];
  expect(foldBuffs(buffs)).toMatchObject([
    { buffId: 10, count: 3, turnsLeft: 3, level: 2, barrier: 25, casterUnitId: 2, appliedTurn: 4 },
    { buffId: 11, count: 1 },
  ]);
});
