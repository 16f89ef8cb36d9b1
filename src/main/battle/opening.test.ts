import { expect, test } from 'vitest';
import { speedEffects } from './opening.ts';

const leader = ['leader', 10, null];

test.each([
  [140, true, null, [leader]],
  [127, true, null, [leader, ['rotation-ban', -13, 1]]],
  [126, true, null, [leader, ['rotation-ban', -14, 1]]],
  [125, true, null, [leader, ['unexplained', -15, null]]],
  [130, false, 2, []],
  [104, false, null, [['rotation-ban', -26, 2]]],
  [104, false, 1, [['unexplained', -26, null]]],
  [117, false, 0, [['unexplained', -13, null]]],
])('speed %i of a build of 130 (leader: %s, stacks: %s)', (speed, isLeader, rotationStacks, effects) => {
  const told = speedEffects(speed, isLeader, { build: 130, rotationStacks });
  expect(told.map(({ kind, delta, stacks }) => [kind, delta, stacks])).toEqual(effects);
});

test('without a build speed only the leader is told', () => {
  expect(speedEffects(140, true, { build: null, rotationStacks: 1 })).toMatchObject([{ kind: 'leader' }]);
  expect(speedEffects(140, false, null)).toEqual([]);
});
