import { expect, test } from 'vitest';
import { buildRow, setContext } from '../../../packages/stats/src/builds/test-rows.ts';
import { ChampionTallies } from './champion-builds.ts';

test('nameless players are told apart by their gear and the potentials that are known', () => {
  const champions = new ChampionTallies(setContext);
  const known = { id: 20001, level: 5 };
  const unknown = { id: null, level: 1 };
  for (const potentials of [[known], [known, unknown], [{ ...known, level: 4 }]]) {
    champions.add({ ...buildRow({ player: null, potentials }), lineup: [1001] }, () => null);
  }
  expect(champions.sumUp().map(({ unknownPlayers }) => unknownPlayers)).toEqual([2]);
});
