// What is read of many attempts, compared with a plain count over the same attempts.
import type { PveAttempt, PveEnd } from '@orvane/engine';
import { expect, test } from 'vitest';
import { Rng } from '../../../../src/main/fixture/rng.ts';
import { playAttempts, recordAttempts } from '../../../../tools/traffic/attempts.ts';
import { openTestStore } from '../test-store.ts';

const { attempts, infos } = recordAttempts(playAttempts([{}]));
const whole = attempts[0] as PveAttempt & { end: PveEnd };
const START = whole.start!.requestedTicks;
const tick = (minute: number) => START + BigInt(minute) * 60n * BigInt(whole.tsResolution);

interface Plan {
  uid: string;
  raidGroup: number | null;
  step: number;
  exStage: number | null;
  minute: number | null;
  gaveUp: boolean;
  score: number | null;
  turn: number;
}

const random = new Rng(3);
/** Few scores and instants, so that many are equal. */
const plans = Array.from({ length: 300 }, (_, index): Plan => {
  const gaveUp = random.chance(0.2);
  return {
    uid: `${1000 - index}`,
    raidGroup: random.pick([10543, 10544, null]),
    step: random.int(1, 2),
    exStage: random.pick([null, 0, 1]),
    minute: random.chance(0.05) ? null : random.int(0, 60),
    gaveUp,
    score: random.chance(0.1) ? null : random.int(1, 12),
    turn: random.int(1, 9),
  };
});

function attemptOf({ uid, raidGroup, step, exStage, minute, gaveUp, score, turn }: Plan): PveAttempt {
  const at = minute === null ? null : tick(minute);
  const start = at === null ? null : { ...whole.start!, exStage, requestedTicks: at };
  const end = at === null ? null : { ...whole.end, arrivalTicks: at + 1n, score, turns: turn, record: null };
  const known = { battleUid: uid, raidGroup, step, gaveUp, giveUp: null, startedTicks: null, frames: [] };
  return { ...whole, ...known, start, end };
}

/** Without its times an attempt has no EX stage, score or turns either. */
const stored = plans.map((plan) =>
  plan.minute === null
    ? { ...plan, minute: -1, exStage: null, score: null, turn: null }
    : { ...plan, minute: plan.minute },
);
type Stored = (typeof stored)[number];
const inOrder = stored.toSorted((a, b) => a.minute - b.minute || Number(a.uid) - Number(b.uid));
const stageOf = ({ raidGroup, step, exStage }: Stored) => `${raidGroup} ${step} ${exStage}`;
const isScored = (plan: Stored): plan is Stored & { score: number } => !plan.gaveUp && plan.score !== null;

test('pages, bests and bosses are those of the attempts', () => {
  using at = openTestStore();
  const { store } = at;
  for (const plan of plans) store.ingest(attemptOf(plan));

  const bests = new Map<string, Stored & { score: number }>();
  const newBests = new Set<string>();
  for (const plan of inOrder.filter(isScored)) {
    const best = bests.get(stageOf(plan));
    if (best !== undefined && plan.score <= best.score) continue;
    bests.set(stageOf(plan), plan);
    newBests.add(plan.uid);
  }

  const seen: string[] = [];
  for (let before: string | undefined; seen.length < plans.length; before = seen.at(-1)) {
    const page = store.attempts({ limit: 70, ...(before !== undefined && { before }) });
    expect(page.length).toBeGreaterThan(0);
    for (const { battleUid, newBest } of page)
      expect([battleUid, newBest]).toEqual([battleUid, newBests.has(battleUid)]);
    seen.push(...page.map(({ battleUid }) => battleUid));
  }
  expect(seen).toEqual(inOrder.map(({ uid }) => uid).reverse());
  expect(store.attempts({ before: '5000' })).toEqual([]);
  expect(
    store.attempts({ raidGroup: 10543, exStage: 1, limit: 3, offset: 1 }).map(({ battleUid }) => battleUid),
  ).toEqual(
    inOrder
      .filter((plan) => plan.raidGroup === 10543 && plan.exStage === 1)
      .reverse()
      .slice(1, 4)
      .map(({ uid }) => uid),
  );
  expect(store.attemptCount({ raidGroup: 10544 })).toBe(
    plans.filter((plan) => plan.raidGroup === 10544).length,
  );

  const lines = store.bosses();
  expect(new Set(lines.map(({ raidGroup }) => raidGroup))).toEqual(new Set([10543, 10544, null]));
  for (const { raidGroup, bests: stages, ...line } of lines) {
    const ofBoss = inOrder.filter((plan) => plan.raidGroup === raidGroup);
    const scores = ofBoss.filter(isScored).map(({ score }) => score);
    const bestScore = Math.max(...scores);
    const exOfBest = ofBoss
      .filter((plan) => isScored(plan) && plan.score === bestScore)
      .map(({ exStage }) => exStage ?? -1);
    expect(line).toMatchObject({
      attempts: ofBoss.length,
      gaveUp: ofBoss.filter(({ gaveUp }) => gaveUp).length,
      bestScore,
      bestExStage: Math.max(...exOfBest) < 0 ? null : Math.max(...exOfBest),
      bossTemplateId: whole.end.units.find(({ boss }) => boss)!.templateId,
    });
    const byStage = Map.groupBy(ofBoss, stageOf);
    expect(stages.map((stage) => `${raidGroup} ${stage.step} ${stage.exStage}`)).toEqual(
      [...byStage.keys()].sort((a, b) => {
        const [x, y] = [a, b].map((key) => key.replace('null', '-1').split(' ').map(Number));
        return x!.at(-2)! - y!.at(-2)! || x!.at(-1)! - y!.at(-1)!;
      }),
    );
    for (const stage of stages) {
      const key = `${raidGroup} ${stage.step} ${stage.exStage}`;
      const turns = byStage
        .get(key)!
        .filter(({ gaveUp, turn }) => gaveUp && turn !== null)
        .map(({ turn }) => turn!)
        .sort((a, b) => a - b);
      const half = turns.length / 2;
      const middle = Number.isInteger(half) ? turns.slice(half - 1, half + 1) : [turns[Math.floor(half)]!];
      expect([stage.best?.battleUid, stage.medianGiveUpTurn]).toEqual([
        bests.get(key)?.uid,
        turns.length === 0 ? null : middle.reduce((sum, turn) => sum + turn, 0) / middle.length,
      ]);
      expect(store.attempt(byStage.get(key)![0]!.uid)!.best).toEqual(stage.best);
    }
  }
});

test('a boss shows the record that was told last', () => {
  using at = openTestStore();
  const { store } = at;
  const info = infos.find(({ records }) => records.length > 0)!;
  const told = () => store.bosses()[0]!.record;
  store.ingest(whole);
  expect(told()).toMatchObject({ ...whole.end.record, source: 'attempt' });
  store.ingestInfo({
    ...info,
    arrivalTicks: whole.end.arrivalTicks,
    records: [{ ...info.records[0]!, score: 5 }],
  });
  expect(told()).toMatchObject({ source: 'attempt' });
  store.ingestInfo({ ...info, arrivalTicks: tick(60) });
  expect(told()).toMatchObject({ ...info.records[0], source: 'info' });
});
