import { expect, onTestFinished, test, vi } from 'vitest';
import { Listeners } from '../contracts/listeners.ts';
import { StatusBoard } from './status.ts';
import { UnsavedMatches } from './unsaved-matches.ts';

test('of more than anybody plays in a day, what the lobby showed is given up first, and then the oldest match', () => {
  const log = vi.fn();
  const status = new StatusBoard(log, new Listeners(log), () => 0);
  const matches = new UnsavedMatches(status);
  onTestFinished(() => matches.close());
  const lost: number[] = [];
  for (let n = 1; n <= 302; n++) {
    matches.add({
      isSettled: false,
      isOnlyHere: n !== 200,
      reason: null,
      retry() {},
      giveUp: () => lost.push(n),
    });
  }
  expect([lost, status.current().counters.matchesWaiting]).toEqual([[200, 1], 300]);
});
