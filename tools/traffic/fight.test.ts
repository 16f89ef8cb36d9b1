/*
 * Plays whole fights from fixed seeds and checks that their reports are consistent in themselves.
 * The first test walks the actions in order, keeps the last known HP and barrier of each unit, and
 * compares what a unit lost with the damage of the hit; where a hit carries a calculation, that is
 * recomputed too. The second test searches for speed rolls that explain the first gauges. Both
 * read by position, so a changed layout of the actions must be followed here.
 */
import { expect, test } from 'vitest';
import { Rng } from '../../src/main/fixture/rng.ts';
import type { Value } from './encode.ts';
import { playFight } from './fight.ts';
import { championFighter, enemyFighter, type Fighter } from './fighter.ts';
import { type Account, accountOf, buildOf, selfAccount } from './players.ts';
import { raidSheet, rankedSheet } from './sheet.ts';

// What follows reads a fight only from what the server tells of it, and not with the engine, whose own tests rely on these
// fights. tools/gamedata/protocol.ts names the positions.

const at = (value: Value, ...path: number[]): Value =>
  path.reduce<Value>((from, position) => (from as { readonly [position: number]: Value })[position], value);
const number = (value: Value, ...path: number[]) => at(value, ...path) as number;
const list = (value: Value, ...path: number[]) => (at(value, ...path) ?? []) as readonly Value[];

const near = (a: number, b: number) => Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a), Math.abs(b));

/**
 * Ids 1 to 4 are team A, and those from 6 on are team B. In pvp, the seed picks the opponent's
 * account as well as the rolls. Without `stopAfter`, a fight runs until a team wins; in pve,
 * passing the limit of 30 turns gives the win to team B.
 */
function fightOf(mode: 'pvp' | 'pve', seed: number) {
  const side = (team: 'Ateam' | 'Bteam', account: Account): Fighter[] =>
    account.favourites.slice(0, 4).map((templateId, slot) => {
      const sheet = (mode === 'pvp' ? rankedSheet : raidSheet)(buildOf(account, templateId));
      return championFighter((team === 'Ateam' ? 1 : 6) + slot, team, slot, templateId, sheet);
    });
  const foes =
    mode === 'pvp'
      ? side('Bteam', accountOf(seed))
      : [110081, 105011, 105011].map((id, slot) => enemyFighter(6 + slot, slot, id, 1));
  return playFight({
    mode,
    fighters: [...side('Ateam', selfAccount()), ...foes],
    breakSkills: {
      Ateam: { skillId: 103, level: 5 },
      Bteam: mode === 'pvp' ? { skillId: 101, level: 5 } : null,
    },
    rosters: { Ateam: [], Bteam: [] },
    battleId: 1n << 60n,
    stopAfter: null,
    resigns: null,
    turnLimit: mode === 'pvp' ? null : 30,
    random: new Rng(seed),
  });
}

test.each([
  ['pvp', 300],
  ['pve', 3000],
] as const)('every hit of a %s fight adds up', (mode, defConstant) => {
  let checked = 0;
  for (let seed = 1; seed <= 25; seed += 1) {
    const seen = new Map<number, { hp: number; barrier: number }>();
    // Records the state and gives the one before it, so states must be visited in the order in
    // which they came about.
    const look = (state: Value) => {
      const barrier = list(state, 14).reduce<number>((sum, buff) => sum + number(buff, 5), 0);
      const unit = number(state, 1);
      const before = seen.get(unit);
      const now = { hp: number(state, 4), barrier };
      seen.set(unit, now);
      return { now, before };
    };
    const lookAll = (board: Value) => list(board, 1).forEach(look);
    const explain = (damage: number, state: Value) => {
      const { now, before } = look(state);
      // A barrier takes damage too: from 100 HP and a barrier of 30, a hit of 50 may leave 80 and
      // 0, a loss of 20 + 30. A killing hit may exceed what was left.
      const lost = before!.hp - now.hp + before!.barrier - now.barrier;
      expect(now.hp === 0 ? lost <= damage : lost === damage).toBe(true);
    };
    const checkHit = (hit: Value) => {
      explain(number(hit, 6), at(hit, 3));
      if (at(hit, 4) !== null) explain(number(hit, 12), at(hit, 4));
      // Damage that no defence reduces, such as burning, has no calculation to check.
      if (at(hit, 5) === null) return;
      const term = (position: number) => number(hit, 5, position);
      expect(near(term(44), term(42) / (term(42) + defConstant))).toBe(true);
      expect(near(term(58), term(26) - term(45) * term(26))).toBe(true);
      expect(near(term(59), term(58) + term(58) * (term(41) - term(57)))).toBe(true);
      expect(Math.trunc(term(59) * term(61))).toBe(number(hit, 6));
      checked += 1;
    };

    const fight = fightOf(mode, seed);
    for (const action of fight.steps.flatMap((step) => step.actions)) {
      const [spawn, turn, skill, added] = [2, 3, 4, 10].map((position) => at(action, position));
      if (spawn !== undefined) [at(spawn, 1), at(spawn, 2)].forEach(lookAll);
      if (turn !== undefined) {
        // Heals come before hits here, as #startTurn deals them in that order; in a skill, the
        // strikes come first.
        for (const heal of list(turn, 3)) look(at(heal, 2));
        list(turn, 2).forEach(checkHit);
        [at(turn, 4), at(turn, 5)].forEach(lookAll);
      }
      if (skill !== undefined) {
        [at(skill, 8, 0), at(skill, 9, 0)].forEach(lookAll);
        [...list(skill, 5), ...list(skill, 6)].forEach(checkHit);
        for (const heal of list(skill, 7)) look(at(heal, 2));
        [at(skill, 8, 1), at(skill, 9, 1)].forEach(lookAll);
      }
      for (const group of added === undefined ? [] : list(added, 0)) {
        list(group, 1).forEach(checkHit);
        [at(group, 2), at(group, 3)].forEach(lookAll);
      }
    }
    for (const { id, hp } of fight.fighters) expect(seen.get(id)!.hp).toBe(hp);
    expect(fight.winner).not.toBeNull();
  }
  // Keeps the test from passing when hardly a hit carried a calculation.
  expect(checked).toBeGreaterThan(1000);
});

test('the gauges of the first turn fit one roll of speed for each unit', () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const [spawn, , turn] = fightOf('pvp', seed).steps[0]!.actions;
    const opening = [...list(spawn, 2, 1, 1), ...list(spawn, 2, 2, 1)];
    const speeds = new Map(opening.map((state) => [number(state, 1), number(state, 17, 0, 1)]));
    const actor = number(turn, 3, 0);
    const shown = [...list(turn, 3, 4, 1), ...list(turn, 3, 5, 1)];
    // The actor's gauge is already back at 0 and tells nothing about its roll.
    const others = shown.filter((state) => number(state, 1) !== actor);
    const rolls = Array.from({ length: 501 }, (_, roll) => 9750 + roll);
    // One roll of the actor must explain all the others at once. With speed 100 and roll 10,000,
    // the top is 1,000,000, and a unit of speed 90 with the same roll shows 9000.
    const explained = rolls.some((first) => {
      const top = speeds.get(actor)! * first;
      return others.every((state) => {
        const speed = speeds.get(number(state, 1))!;
        return rolls.some(
          (roll) => speed * roll <= top && Math.floor((10_000 * speed * roll) / top) === number(state, 9),
        );
      });
    });
    expect(explained).toBe(true);
  }
});
