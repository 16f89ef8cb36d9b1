// Pages of attempts, and what they come to for each boss.
import type { PveAttempt, PveEnd } from '@orvane/engine';
import { expect, test } from 'vitest';
import { playAttempts, recordAttempts } from '../../../../tools/traffic/attempts.ts';
import { openTestStore } from '../test-store.ts';
import type { CosmoAttemptsOptions } from '../types.ts';

const { attempts, infos } = recordAttempts(playAttempts([{}]));
const whole = attempts[0] as PveAttempt & { end: PveEnd };
const info = infos.find(({ records }) => records.length > 0)!;
const tick = (minute: number) =>
  whole.start!.requestedTicks + BigInt(minute) * 60n * BigInt(whole.tsResolution);

interface Plan {
  uid: string;
  raidGroup?: number | null;
  step?: number;
  exStage?: number;
  /** Null for an attempt that was captured without its start request. */
  minute: number | null;
  score?: number;
  gaveUpAt?: number;
}

function attemptOf({
  uid,
  raidGroup = 10543,
  step = 1,
  exStage = 0,
  minute,
  score,
  gaveUpAt,
}: Plan): PveAttempt {
  const at = tick(minute ?? 30);
  return {
    ...whole,
    battleUid: uid,
    raidGroup,
    step,
    gaveUp: gaveUpAt !== undefined,
    giveUp: null,
    frames: [],
    start: minute === null ? null : { ...whole.start!, exStage, requestedTicks: at },
    startedTicks: minute === null ? null : at,
    end: { ...whole.end, arrivalTicks: at, score: score ?? null, turns: gaveUpAt ?? 20, record: null },
  };
}

/** The oldest first. */
const PLANS: Plan[] = [
  { uid: '90', minute: 0, score: 5 },
  { uid: '11', minute: 1, score: 5 },
  { uid: '12', minute: 2, score: 9 },
  { uid: '13', minute: 2, score: 9 },
  { uid: '14', minute: 3, score: 99, gaveUpAt: 3 },
  { uid: '15', minute: 4, gaveUpAt: 6 },
  { uid: '16', minute: 5, step: 2, exStage: 1, score: 9 },
  { uid: '17', minute: 6, step: 2, exStage: 1, score: 8 },
  { uid: '20', minute: 7, raidGroup: null, gaveUpAt: 2 },
  { uid: '18', minute: null, step: 2, score: 1 },
];

test('attempts are listed in time, each with whether it was a new best', () => {
  using at = openTestStore();
  const { store } = at;
  for (const plan of PLANS.toReversed()) store.ingest(attemptOf(plan));
  const latestFirst = PLANS.map(({ uid }) => uid).reverse();
  const uids = (options?: CosmoAttemptsOptions) => store.attempts(options).map(({ battleUid }) => battleUid);
  expect(uids()).toEqual(latestFirst);
  expect(uids({ limit: 3, before: latestFirst[1]! })).toEqual(latestFirst.slice(2, 5));
  expect(uids({ before: '5000' })).toEqual([]);
  expect(uids({ raidGroup: 10543, exStage: 1 })).toEqual(['17', '16']);
  expect(store.attemptCount({ raidGroup: 10543, exStage: 1 })).toBe(2);
  const newBests = store.attempts().filter(({ newBest }) => newBest);
  expect(newBests.map(({ battleUid }) => battleUid)).toEqual(['18', '16', '12', '90']);
});

test('a boss sums its attempts up, stage by stage', () => {
  using at = openTestStore();
  const { store } = at;
  for (const plan of PLANS) store.ingest(attemptOf(plan));
  const [boss, unnamed] = store.bosses();
  expect(boss).toMatchObject({
    raidGroup: 10543,
    attempts: 9,
    complete: 9,
    gaveUp: 2,
    bestScore: 9,
    bestExStage: 1,
    bossTemplateId: whole.end.units.find((unit) => unit.boss)!.templateId,
  });
  const stages = boss!.bests.map(({ step, exStage, scored, gaveUp, best, medianGiveUpTurn }) => {
    return [step, exStage, scored, gaveUp, best?.battleUid, medianGiveUpTurn];
  });
  expect(stages).toEqual([
    [1, 0, 4, 2, '12', 4.5],
    [2, null, 1, 0, '18', null],
    [2, 1, 2, 0, '16', null],
  ]);
  expect(store.attempt('90')!.best).toEqual(boss!.bests[0]!.best);
  expect(unnamed).toMatchObject({
    raidGroup: null,
    bestScore: null,
    bestExStage: null,
    bests: [{ best: null }],
  });
});

test('a boss shows the record that was told last', () => {
  using at = openTestStore();
  const { store } = at;
  const told = () => store.bosses()[0]!.record;
  store.ingest(whole);
  expect(told()).toMatchObject({ ...whole.end.record, source: 'attempt' });
  const records = [{ ...info.records[0]!, score: 5 }];
  store.ingestInfo({ ...info, arrivalTicks: whole.end.arrivalTicks, records });
  expect(told()).toMatchObject({ source: 'attempt' });
  store.ingestInfo({ ...info, arrivalTicks: tick(60) });
  expect(told()).toMatchObject({ ...info.records[0], source: 'info' });
});
