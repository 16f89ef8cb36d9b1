/*
 * Checks how attempts, listed newest first, split into sittings and how give-ups fold, with rows
 * named by their clock time on one day.
 */
import type { CosmoAttemptRow } from '@orvane/shared';
import { expect, test } from 'vitest';
import { foldGiveUps, sittings } from './sittings.ts';

/**
 * A null time gives the uid 'null' and leaves all three times null.
 */
const attempt = (at: string | null, parts: Partial<CosmoAttemptRow> = {}) =>
  ({
    battleUid: `${at}`,
    requestedAt: at && `2026-11-18T${at}:00Z`,
    startedAt: null,
    endedAt: null,
    gaveUp: false,
    score: 100,
    ...parts,
  }) as CosmoAttemptRow;

const ids = (groups: CosmoAttemptRow[][]) => groups.map((group) => group.map(({ battleUid }) => battleUid));

test('a pause of more than an hour starts a new sitting; what has no time belongs to its neighbour', () => {
  // The pauses are 80, 60 and 61 minutes: exactly 60 does not split, and the untimed row leaves
  // the last known time at 10:50.
  const rows = [attempt('12:10'), attempt('10:50'), attempt(null), attempt('09:50'), attempt('08:49')];
  const grouped = sittings(rows);
  expect(ids(grouped.map((sitting) => sitting.rows))).toEqual([
    ['12:10'],
    ['10:50', 'null', '09:50'],
    ['08:49'],
  ]);
  expect(grouped[1]).toMatchObject({ scored: 3, best: 100, startAt: Date.parse('2026-11-18T09:50:00Z') });
});

test('give-ups count for nothing, and two in a row become one line', () => {
  const gaveUp = { gaveUp: true, score: 0 };
  const rows = [
    attempt('10:04', gaveUp),
    attempt('10:03', gaveUp),
    attempt('10:02'),
    attempt('10:01', gaveUp),
  ];
  expect(ids(foldGiveUps(rows))).toEqual([['10:04', '10:03'], ['10:02'], ['10:01']]);
  // `best` is null, not 0, as give-ups are filtered out before the maximum.
  expect(sittings(rows.filter((row) => row.gaveUp))[0]).toMatchObject({ scored: 0, best: null });
});
