/*
 * Walks from view to view with the functions of view.ts, feeding the result of one step into the
 * next, and checks where Back leads, which list stays alive behind a match, and what an attempt
 * remembers of its origin.
 */
import { expect, test } from 'vitest';
import { attemptFrom, backFrom, keepsHistory, matchFrom, railScreen, START, type View } from './view.ts';

test('Back returns the way that led to a match', () => {
  const opponent: View = { screen: 'opponent', pseudonym: 'p' };
  const match = matchFrom(opponent, '7');
  const next = matchFrom(match, '8');
  expect([match, next].map(railScreen)).toEqual(['opponents', 'opponents']);
  expect(backFrom(match)).toEqual(opponent);
  // `next` was opened from a match, not from the opponent's screen, so it carries the rail's
  // screen but no pseudonym. Back can then lead no further than the list.
  expect(backFrom(next)).toEqual({ screen: 'opponents' });
  expect(backFrom(opponent)).toEqual({ screen: 'opponents' });
  expect(backFrom(matchFrom({ screen: 'rating' }, '7'))).toEqual({ screen: 'rating' });
  expect(backFrom(START)).toBe(START);
});

test('History stays alive only behind a match that was opened from it', () => {
  expect(keepsHistory(matchFrom(START, '7'))).toBe(true);
  expect(keepsHistory(matchFrom({ screen: 'rating' }, '7'))).toBe(false);
});

test('an attempt opened from another one keeps its origin', () => {
  const first = attemptFrom({ screen: 'cosmo-bosses' }, '1');
  const second = attemptFrom(first, '2');
  expect(second).toEqual({ screen: 'cosmo-attempt', battleUid: '2', from: 'cosmo-bosses' });
  expect(backFrom(second)).toEqual({ screen: 'cosmo-bosses' });
});
