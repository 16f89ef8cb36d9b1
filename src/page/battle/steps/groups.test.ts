/*
 * Pins how `groupByTurn` splits small built logs into turns, and which index `nearest` picks from
 * an ascending list.
 */
import { expect, test } from 'vitest';
import { skillEvent, steps, turnEvent } from '../test-log.ts';
import { groupByTurn, nearest } from './groups.ts';

test('a turn holds what follows it; the opening and a ranked result stand alone', () => {
  const ranked = { kind: 'result', winner: 'self', winnerRaw: 'AteamWin', turns: 2 } as const;
  const log = steps({ kind: 'start' }, turnEvent(1), skillEvent(), turnEvent(6), ranked);
  expect(groupByTurn(log).map((group) => [group.actorUnitId, group.steps.length])).toEqual([
    [null, 1],
    [1, 2],
    [6, 1],
    [null, 1],
  ]);
  // An `end` step, unlike a `result`, joins the turn before it, so one group remains.
  const attempt = steps(turnEvent(1), { kind: 'end', outcome: 'cleared', giveUpTurn: null, turns: 1 });
  expect(groupByTurn(attempt)).toHaveLength(1);
});

test('the nearest step is at or after the wanted one, else the last', () => {
  // 10 is past the end, so the last index, 9, is taken.
  expect([5, 10, 7].map((index) => nearest([2, 7, 9], index))).toEqual([7, 9, 7]);
  expect(nearest([], 3)).toBe(3);
});
