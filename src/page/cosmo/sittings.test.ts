import type { CosmoAttemptRow } from '@orvane/shared';
import { expect, test } from 'vitest';
import { foldGiveUps, groupKeys, sittings } from './sittings.ts';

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
  expect(sittings(rows.filter((row) => row.gaveUp))[0]).toMatchObject({ scored: 0, best: null });
});

test('a group keeps its name while attempts come before and behind it, and no two have the same', () => {
  const known = new Map<string, string>();
  const keys = (...groups: string[][]) =>
    groupKeys(
      groups.map((times) => times.map((at) => attempt(at))),
      known,
    );
  expect(keys(['10:05', '10:04'], ['08:00'])).toEqual(['10:05', '08:00']);
  expect(keys(['12:00'], ['10:06', '10:05', '10:04'], ['08:00', '07:59'])).toEqual([
    '12:00',
    '10:05',
    '08:00',
  ]);
  expect(keys(['10:06', '10:05'], ['10:04'], ['07:59'])).toEqual(['10:05', '10:04', '08:00']);
  // Its own name went with an attempt that had joined it.
  expect(keys(['12:00'], ['10:06'], ['10:05'])).toEqual(['12:00', '10:05', '10:05+']);
});
