import { expect, onTestFinished, test, vi } from 'vitest';
import { Listeners } from './listeners.ts';
import { StatusBoard } from './status.ts';
import { type UnsavedMatch, UnsavedMatches } from './unsaved-matches.ts';

test('twenty matches are kept, or fewer large ones; the oldest is lost first, also after vain tries', () => {
  const log = vi.fn();
  const status = new StatusBoard(log, new Listeners(log), () => 0);
  const matches = new UnsavedMatches(log, status);
  const lost: string[] = [];
  const keep = (matchId: string, bytes: number) =>
    matches.add({
      kind: 'match',
      matchId,
      bytes,
      missing: 'all',
      reason: null,
      retry: () => {
        throw new Error('no space left on device');
      },
      lose: () => lost.push(matchId) > 0,
    });
  for (let n = 1; n <= 20; n++) keep(`${n}`, 1000);
  for (const _ of matches.retry());
  expect(lost).toEqual([]);
  keep('21', 1000);
  expect(lost).toEqual(['1']);
  keep('large', 2 ** 27 - 2000);
  expect(lost).toHaveLength(19);
  expect(status.current().counters.matchesWaiting).toBe(3);
  matches.close();
  expect(lost.slice(-3)).toEqual(['20', '21', 'large']);
});

test.each(['cannot begin', 'waits anew'])(
  'a round that a locked database cuts short, as a try %s, leaves the matches in their order',
  (how) => {
    let now = 0;
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
    onTestFinished(() => clock.mockRestore());
    const log = vi.fn();
    const matches = new UnsavedMatches(log, new StatusBoard(log, new Listeners(log), () => 0));
    onTestFinished(() => void matches.close());
    const tried: string[] = [];
    let isLocked = true;
    for (const matchId of ['1', '2', '3']) {
      const retry = () => {
        tried.push(matchId);
        if (!isLocked) return;
        now += 1000;
        if (how === 'cannot begin') throw new Error('database is locked');
        matches.add(match);
      };
      const match: UnsavedMatch = {
        kind: 'match',
        matchId,
        bytes: 0,
        missing: 'all',
        reason: null,
        retry,
        lose: () => true,
      };
      matches.add(match);
    }
    for (const _ of matches.retry());
    isLocked = false;
    for (const _ of matches.retry());
    expect(tried).toEqual(['1', '1', '2', '3']);
  },
);
