import type { MatchDetailView, SideName } from '@orvane/shared';
import { expect, test } from 'vitest';
import { compareBuild } from './build-comparison.ts';

/** A match by the templates that its sides fielded. */
const match = (matchId: string, self: number[], opponent: number[], selfTeam: 'Ateam' | null = 'Ateam') => {
  const side = (name: SideName, templateIds: number[]) => ({
    team: name === 'self' ? 'Ateam' : 'Bteam',
    displayName: `${name} of ${matchId}`,
    units: templateIds.map((templateId) => ({ templateId, matchId, name })),
  });
  return {
    matchId,
    playedAt: `2026-10-0${matchId}`,
    selfTeam,
    sides: { self: side('self', self), opponent: side('opponent', opponent) },
  } as unknown as MatchDetailView;
};

const HISTORY = [
  match('5', [1, 2], [2, 3]),
  match('4', [3], [1, 9]),
  match('3', [1], [3]),
  match('2', [7], [8], null),
];

/** The newest other match that fielded the unit; "gone" stands for one that cannot be read any more. */
const compare = (matchId: string, side: SideName, templateId: number, gone: readonly string[] = []) =>
  compareBuild(
    {
      detail: (id) => HISTORY.find((one) => one.matchId === id && !gone.includes(id)) ?? null,
      latest: (unit, from, except) =>
        HISTORY.find(
          (one) =>
            one.matchId !== except && one.sides[from].units.some(({ templateId }) => templateId === unit),
        ) ?? null,
    },
    { matchId, side, templateId },
  );

test.each([
  ['the twin in the same match', '5', 'self', 2, 'same-match', '5', 'opponent'],
  ['the player’s own other build', '5', 'self', 1, 'own-earlier', '3', 'self'],
  ['the player’s own before any other opponent’s', '5', 'opponent', 3, 'own-earlier', '4', 'self'],
] as const)('a build is compared with %s', (_, matchId, side, templateId, kind, from, fromSide) => {
  const { subject, other, source, unavailable } = compare(matchId, side, templateId);
  expect(subject).toMatchObject({ matchId, name: side, templateId });
  expect(other).toMatchObject({ matchId: from, name: fromSide, templateId });
  expect(source).toEqual({
    kind,
    matchId: from,
    playedAt: `2026-10-0${from}`,
    side: fromSide,
    displayName: `${fromSide} of ${from}`,
  });
  expect(unavailable).toBeNull();
});

test('a match that cannot be read any more leads to the opponents, never to an older one', () => {
  expect(compare('5', 'self', 1, ['3']).source).toMatchObject({
    kind: 'opponent-earlier',
    matchId: '4',
  });
});

test('says why there is nothing to compare', () => {
  expect(compare('9', 'self', 1)).toMatchObject({
    subject: null,
    unavailable: { code: 'compare.unavailable.noMatch', params: { matchId: '9' } },
  });
  expect(compare('2', 'self', 7)).toMatchObject({
    subject: { templateId: 7 },
    other: null,
    source: null,
    unavailable: { code: 'compare.unavailable.noOther' },
  });
  expect(compare('5', 'opponent', 1).unavailable?.text).toBe(
    "The opponent's side of this match did not field unit #1.",
  );
  expect(compare('2', 'opponent', 1).unavailable?.text).toMatch(/^\w+.*'s side of this match did not/);
});
