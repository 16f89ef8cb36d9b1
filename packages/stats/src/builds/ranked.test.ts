/*
 * Checks which ranked matches the fold counts, how it reports the rest, and which values canonical
 * JSON refuses.
 */
import { expect, test } from 'vitest';
import { wireUnitOf } from './local.ts';
import { canonicalJson, computeRankedBuilds, RANKED_MODE } from './ranked.ts';
import { buildRow } from './test-rows.ts';
import type { WireMatch, WireSide } from './types.ts';

/**
 * Rows are keyed by player and unit, so the two sides need different uids to count as two players.
 */
const side = (uid: string): WireSide => ({
  uid,
  rating: null,
  ratingCandidate: null,
  units: [wireUnitOf(buildRow())],
});
const match: WireMatch = {
  mode: RANKED_MODE,
  matchId: '1',
  playedAt: '2026-10-22T10:00:00.000Z',
  seasonKey: 'S1',
  teams: { Ateam: side('a'), Bteam: side('b') },
};
const { teams: _, ...unplaced } = match;

test('a match that does not count is told by its reason', () => {
  const others = [
    { ...match, mode: 'arena' },
    { ...match, disputed: true },
    unplaced,
    { ...match, seasonKey: null },
  ];
  // Each of the others fails one check, so every reason counts 1 and only the first match adds
  // units, one per side.
  const { report } = computeRankedBuilds([match, ...others], { seasonOrder: ['S1'] });
  expect(report).toMatchObject({
    matches: 5,
    used: 1,
    excluded: { notRanked: 1, disputed: 1, unplaced: 1, noSeason: 1 },
    fieldedUnits: 2,
    players: 2,
    invariants: { total: 2 },
  });
  // With no season order S1 is unknown, and its rows are left out before the invariant checks,
  // hence 0.
  expect(computeRankedBuilds([match]).report).toMatchObject({
    unknownSeasons: ['S1'],
    invariants: { total: 0 },
  });
});

test('a value that JSON has no form for has no canonical text', () => {
  expect(() => canonicalJson({ a: [Number.NaN] })).toThrow('non-finite numbers cannot be canonicalised');
  expect(() => canonicalJson([1n])).toThrow('bigint values cannot be canonicalised');
});
