import { atOnce } from '@orvane/base';
import { PAST_RATINGS } from '@orvane/store';
import { expect, test } from 'vitest';
import { memoryStore, sessionMatch } from '../../../packages/store/src/test-matches.ts';
import { readRatingPoints } from './rating-index.ts';

/** The week begins on Sunday at 19:00. */
const at = (time: string) => `2026-09-27T${time}:00.000Z`;

test('ratings of past weeks are kept with their sightings joined, until one of them changes', () => {
  const store = memoryStore();
  const { driver } = store;
  const play = (matchId: string, startedAt: string, rating: number) =>
    store.ingest(sessionMatch({ matchId, startedAt, rating }));
  const see = (observedAt: string, rating: number, uid: bigint | null = null) =>
    store.recordRatingObservation({ observedAt, rating, uid, sourcePacket: 1673, sequence: 9 });
  const points = () =>
    atOnce(readRatingPoints(store)).map(({ observedAt, rating, matchId }) => [
      observedAt.slice(8, 16),
      rating,
      matchId,
    ]);
  const kept = () => driver.prepare('SELECT 1 FROM settings WHERE key LIKE ?').get(`${PAST_RATINGS}%`);

  play('1', at('10:00'), 3000);
  play('2', at('18:59'), 3010);
  play('3', at('19:30'), 3020);
  // The lobby showed it in the new week, and the match that it belongs to is of the past one.
  see(at('19:20'), 3010);
  const all = [
    ['27T10:00', 3000, '1'],
    ['27T19:20', 3010, '2'],
    ['27T19:30', 3020, '3'],
  ];
  expect(points()).toEqual(all);
  expect(kept()).toBeDefined();
  expect(points()).toEqual(all);

  const changes: (() => unknown)[] = [
    () => see(at('12:00'), 3005),
    () => driver.exec('UPDATE rating_observations SET rating = 3001 WHERE match_id = 1'),
    () => driver.exec('DELETE FROM rating_observations WHERE match_id = 1'),
    () => driver.exec(`UPDATE settings SET value = substr(value, 1, 60) WHERE key LIKE '${PAST_RATINGS}%'`),
    () =>
      driver.exec(
        `UPDATE settings SET value = replace(value, '3005', '3006') WHERE key LIKE '${PAST_RATINGS}%'`,
      ),
    () => play('4', '2026-10-06T18:00:00.000Z', 3030),
    // Nobody knows yet whose rating that is.
    () => see(at('13:00'), 2000, 77n),
  ];
  for (const change of changes) {
    points();
    change();
    const found = points();
    driver.exec(`DELETE FROM settings WHERE key LIKE '${PAST_RATINGS}%'`);
    expect(found).toEqual(points());
  }
  expect(points()).toHaveLength(5);
  expect(kept()).toBeUndefined();
});
