import type { RatingSighting } from '@orvane/store/types';
import { describe, expect, test } from 'vitest';
import { ratingFactsFor, ratingMoments } from './rating-moments.ts';

const EVENING = '2026-11-18T20:';

const seen = (time: string, rating: number, changes: Partial<RatingSighting> = {}): RatingSighting => ({
  id: 1,
  observedAt: `${EVENING}${time}.000Z`,
  rating,
  matchId: null,
  sourcePacket: 1673,
  sequence: '4',
  connection: '49940,9301',
  ofMatch: false,
  selfWon: null,
  account: null,
  ...changes,
});

const ofMatch = (matchId: string) => ({
  matchId,
  connection: null,
  ofMatch: true,
  selfWon: true,
  account: 'me',
});

const short = (sightings: RatingSighting[]) =>
  ratingMoments(sightings).map(({ observedAt, rating, matchId }) => [
    observedAt.slice(EVENING.length, -5),
    rating,
    matchId,
  ]);

describe('the sightings of one rating', () => {
  test('become one moment, with the lobby’s time and the match’s id', () => {
    const before = [seen('30:07', 3080), seen('30:11', 3080, ofMatch('1'))];
    const after = [
      seen('30:11', 3098, { ...ofMatch('1'), sequence: '59' }),
      seen('38:41', 3098, { sequence: '59' }),
    ];
    expect(short([...before, ...after])).toEqual([
      ['30:07', 3080, '1'],
      ['38:41', 3098, '1'],
    ]);
    expect(ratingMoments(before)).toMatchObject([{ selfWon: true, account: 'me', connection: '49940,9301' }]);
  });

  test('leave out what only the match shows, where the lobby showed the match’s ratings as well', () => {
    const stranger = seen('30:11', 1650, { ...ofMatch('1'), sequence: '17' });
    const own = [seen('30:07', 3080), seen('30:11', 3080, ofMatch('1')), stranger];
    const after = [
      seen('30:11', 3097, { ...ofMatch('1'), sequence: '59' }),
      seen('38:41', 3097, { sequence: '59' }),
    ];
    const moments = ratingMoments([...own, ...after]);
    expect(ratingFactsFor(moments, '1', `${EVENING}30:11.000Z`, true).ratingDelta).toBe(17);
    expect(short([stranger])).toHaveLength(1);
  });

  test('stay apart on two connections, for another frame, and after an hour', () => {
    const apart = [
      seen('00:00', 3000),
      seen('01:00', 3000, { connection: '50000,9301' }),
      seen('02:00', 3000, { sequence: '5' }),
      seen('02:00', 3001),
      { ...seen('', 3000), observedAt: '2026-11-18T21:00:00.001Z' },
    ];
    expect(short(apart)).toHaveLength(5);
    expect(short([seen('00:00', 3000), seen('59:59', 3000)])).toHaveLength(1);
  });
});

describe('what a match did to the rating', () => {
  const START = `${EVENING}30:00.000Z`;
  const connection = '49940,9301';
  const earlier = { observedAt: `${EVENING}10:00.000Z`, rating: 3000, matchId: '1', connection };
  const own = (time: string, rating: number) => ({
    observedAt: `${EVENING}${time}.000Z`,
    rating,
    matchId: '2',
    connection,
  });

  test.each([
    ['two ratings of its own', [earlier, own('29:00', 3010), own('36:00', 3028)], 3010, 18],
    [
      'none',
      [earlier, { ...earlier, observedAt: START, rating: 3005 }, { ...own('36:00', 1), matchId: '3' }],
      3005,
      null,
    ],
    ['one from before it', [earlier, own('29:00', 3010)], 3010, null],
    ['one from after it', [earlier, own('36:00', 3018)], 3000, 18],
    ['two from after it', [earlier, own('36:00', 3018), own('37:00', 3018)], 3000, 18],
    ['one from after it, and none before', [own('36:00', 3018)], null, null],
    [
      'one from after it, in a new week',
      [{ ...earlier, observedAt: '2026-11-15T18:59:59.999Z' }, own('36:00', 3018)],
      3000,
      null,
    ],
    [
      'one from after it, and another login since the one before',
      [earlier, { ...own('36:00', 3018), connection: '50000,9301' }],
      3000,
      null,
    ],
    ['two from before it', [own('22:00', 2990), own('29:00', 3010)], 3010, null],
    [
      'one more, from before a match that was missed',
      [own('22:00', 2990), own('29:00', 3010), own('36:00', 3028)],
      3010,
      18,
    ],
    ['no rating anywhere', [], null, null],
  ])('%s', (_, moments, selfRating, ratingDelta) => {
    expect(ratingFactsFor(moments, '2', START, true)).toEqual({ selfRating, ratingDelta });
    expect(ratingFactsFor(moments, '2', START, false)).toEqual({ selfRating, ratingDelta: null });
  });

  test('is not known while another match has its share in the difference', () => {
    const facts = (other: string) =>
      ratingFactsFor([earlier, own('36:00', 3018)], '2', START, true, () => `${EVENING}${other}.000Z`);
    expect(facts('09:59').ratingDelta).toBe(18);
    expect(facts('10:01').ratingDelta).toBeNull();
  });
});
