import { expect, test, vi } from 'vitest';
import { Listeners } from './listeners.ts';
import { StatusBoard } from './status.ts';
import { UnsavedMatches } from './unsaved-matches.ts';

test('twenty matches are kept, or fewer large ones; the oldest is lost first, also after vain tries', () => {
  const log = vi.fn();
  const status = new StatusBoard(log, new Listeners(log), () => 0);
  const matches = new UnsavedMatches(log, status);
  const lost: string[] = [];
  const keep = (matchId: string, bytes: number) =>
    matches.add({
      matchId,
      bytes,
      retry: () => {
        throw new Error('no space left on device');
      },
      lose: () => lost.push(matchId),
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
