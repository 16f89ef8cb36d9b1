import { expect, onTestFinished, test, vi } from 'vitest';
import { Listeners } from '../contracts/listeners.ts';
import { StatusBoard } from './status.ts';
import { UnsavedMatches } from './unsaved-matches.ts';

test('of more matches than anybody plays in a day, the oldest is given up', () => {
  const log = vi.fn();
  const status = new StatusBoard(log, new Listeners(log), () => 0);
  const matches = new UnsavedMatches(status);
  onTestFinished(() => matches.close());
  const lost: number[] = [];
  for (let n = 1; n <= 301; n++) {
    matches.add({
      isSettled: false,
      isOnlyHere: n > 1,
      reason: null,
      retry() {},
      giveUp: () => lost.push(n),
    });
  }
  matches.retrySync();
  expect([lost, status.current().counters.matchesWaiting]).toEqual([[1], 300]);
});
