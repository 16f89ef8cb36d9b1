import { expect, onTestFinished, test, vi } from 'vitest';
import { Listeners } from '../contracts/listeners.ts';
import { StatusBoard } from './status.ts';
import { type Missing, UnsavedMatches, type WaitingWrite } from './unsaved-matches.ts';

const log = vi.fn();
const newBoard = () => new StatusBoard(log, new Listeners(log), () => 0);

/** A match that no disk ever takes. */
const refused = (matchId: string, bytes: number, missing: Missing, lost: string[]): WaitingWrite => ({
  kind: 'match',
  matchId,
  bytes,
  missing,
  reason: null,
  retry: () => {
    throw new Error('no space left on device');
  },
  giveUp: () => lost.push(matchId) > 0,
});

test('a hundred matches are kept, or fewer large ones; the oldest is lost first, also after vain tries', () => {
  const status = newBoard();
  const matches = new UnsavedMatches(log, status);
  const lost: string[] = [];
  const keep = (matchId: string, bytes: number) => matches.add(refused(matchId, bytes, 'all', lost));
  for (let n = 1; n <= 100; n++) keep(`${n}`, 1000);
  matches.retry();
  expect(lost).toEqual([]);
  keep('101', 1000);
  expect(lost).toEqual(['1']);
  keep('large', 2 ** 27 - 2000);
  expect(lost).toHaveLength(99);
  expect(status.current().counters.matchesWaiting).toBe(3);
  matches.close();
  expect(lost.slice(-3)).toEqual(['100', '101', 'large']);
});

test('a match that the disk has nothing of is given up after the slices of stored ones', () => {
  const matches = new UnsavedMatches(log, newBoard());
  onTestFinished(() => void matches.close());
  const lost: string[] = [];
  for (let n = 1; n <= 98; n++) matches.add(refused(`${n}`, 1000, 'all', lost));
  // The next start reads this one from its slice.
  matches.add(refused('on the disk', 0, 'row', lost));
  matches.add(refused('older slice', 1000, 'slice', lost));
  for (const name of ['newer slice', 'a', 'b', 'c']) {
    matches.add(refused(name, 1000, name === 'newer slice' ? 'slice' : 'all', lost));
  }
  expect(lost).toEqual(['on the disk', 'older slice', 'newer slice', '1']);
  // To give up what takes no memory makes no room.
  matches.add(refused('listed', 0, 'row', lost));
  lost.length = 0;
  matches.add(refused('large', 2 ** 27 - 1000, 'all', lost));
  expect(lost).not.toContain('listed');
});

test('a round that a locked database cuts short leaves the matches in their order', () => {
  let now = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
  onTestFinished(() => clock.mockRestore());
  const matches = new UnsavedMatches(log, newBoard());
  onTestFinished(() => void matches.close());
  const tried: string[] = [];
  let isLocked = true;
  for (const matchId of ['1', '2', '3']) {
    const match = {
      ...refused(matchId, 0, 'all', []),
      missing: 'all' as Missing | null,
      retry() {
        tried.push(matchId);
        if (isLocked) now += 1000;
        else match.missing = null;
      },
    };
    matches.add(match);
  }
  matches.retry();
  isLocked = false;
  matches.retry();
  expect(tried).toEqual(['1', '1', '2', '3']);
  expect(matches.onlyHere()).toEqual([]);
});
