// Plays whole invented evenings into a session, and checks the boss attempts that it records.
import {
  FeederChain,
  PID_BATTLE_END_NOT,
  PID_BATTLE_LOAD_ACK,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_BATTLE_LOAD_REQ,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_START_NOT,
} from '@orvane/capture';
import { expect, test } from 'vitest';
import { captureBytes } from '../../../../tools/traffic/capture.ts';
import { playEvening } from '../../../../tools/traffic/evening.ts';
import { withUndecodable } from '../../../../tools/traffic/faults.ts';
import type { ActivityPlan, CaptureOptions, Played } from '../../../../tools/traffic/types.ts';
import { Session } from '../session/session.ts';
import { lookups, schema } from '../test-frames.ts';
import { derivePveAttempt } from './derive.ts';
import { resolvePveModes } from './modes.ts';
import { PveTracker } from './tracker.ts';
import type { PveAttempt, PveAttemptInput, PveInfo, PveOrphan, PveTrackerOptions } from './types.ts';

/** The packets that start an attempt in the Cosmo Gate. */
const { startRequest, startAck } = resolvePveModes(schema)[0]!;

/**
 * Turns the played evening into capture bytes, feeds them through the chain into a session that
 * has the tracker as its claimer, and collects what each of them reports. `capture` can damage the
 * bytes on the way.
 */
function watch(played: Played, options: Partial<PveTrackerOptions> = {}, capture: CaptureOptions = {}) {
  const attempts: PveAttempt[] = [];
  const infos: PveInfo[] = [];
  const orphans: PveOrphan[] = [];
  const sink = {
    attempt: (attempt: PveAttempt) => attempts.push(attempt),
    info: (info: PveInfo) => infos.push(info),
    orphan: (orphan: PveOrphan) => orphans.push(orphan),
  };
  // The options are spread last, so a test that passes `sink: null` replaces the collecting sink.
  const tracker = new PveTracker({ schema, sink, ...options });
  const slices: Buffer[] = [];
  const session = new Session({
    schema,
    lookups,
    claimer: tracker,
    // `push` returns the new length, so the references count from `slice-1`. The bytes are copied,
    // so that a later change to the session's buffer could not alter a stored slice.
    writeEvidence: ({ bytes }) => `slice-${slices.push(Buffer.from(bytes))}`,
  });
  const chain = new FeederChain();
  // Closing the chain after the feed adds the events that it releases only at its end.
  const captured = [...chain.feed(captureBytes(played, capture)), ...chain.close()];
  const told = [...captured.flatMap((event) => session.feed(event)), ...session.close()];
  const matches = told.flatMap((event) => (event.kind === 'match-closed' ? [event.match] : []));
  // Asked once the session is closed, with one answer for each captured frame in order, so that
  // two runs over the same evening can be compared.
  const claimed = captured.filter((event) => event.kind === 'frame').map((frame) => tracker.claimed(frame));
  return { tracker, attempts, infos, orphans, matches, slices, claimed };
}

/** A record as text, with its fields in their order. Throws if a field is undefined. */
function textOf(record: object): string {
  // Without the replacer, `stringify` would drop undefined fields silently and throw on a bigint.
  // A bigint becomes a JSON string, so 5n and '5' give the same text.
  return JSON.stringify(record, (key, value: unknown) => {
    if (value === undefined) throw new Error(`${key} is undefined`);
    return typeof value === 'bigint' ? String(value) : value;
  });
}

/** The input from which a stored attempt is derived again. */
function inputOf(attempt: PveAttempt): PveAttemptInput {
  // Null `enemyTemplates` stand for a load that was not read, and then the whole load is null.
  // Otherwise the load is put together from fields that the attempt keeps flat, and the uid goes
  // back from text to a bigint.
  const { mode, battleUid, frames, otherIds, unknownIds, overflow, battleType, battleId } = attempt;
  const { turnLimit, exEcho, enemyTemplates, selfUid, startedTicks } = attempt;
  const load = enemyTemplates && {
    battleType,
    battleId,
    turnLimit,
    exEcho,
    enemyAtStart: enemyTemplates.atStart,
    enemyJoining: enemyTemplates.joining,
    selfUid: selfUid === null ? null : BigInt(selfUid),
    startedTicks: startedTicks!,
  };
  return { mode, battleUid, frames, load, otherIds, unknownIds, overflow, closeReason: null };
}

/**
 * The checks of an attempt that was fought to its end. C7 is null because it is decided only when
 * there is a packet of giving up.
 */
const ALL_TRUE = {
  C1: true,
  C2: true,
  C3: true,
  C4: true,
  C5: true,
  C6: true,
  C7: null,
  'C8-turns': true,
  'C8-hp': true,
  'C8-share': true,
};

test('a ranked match and a boss attempt at the same time are kept apart, and both are complete', () => {
  const played = playEvening({ activities: [{ kind: 'match', whileQueued: { raidGroup: 10544, step: 2 } }] });
  const { attempts, matches, slices, claimed, tracker } = watch(played);
  const [plan] = played.attempts;
  const [attempt] = attempts;

  expect(matches).toMatchObject([{ status: 'complete', holds: [], warnings: [] }]);
  // Picks the attempt's larger frames by connection, id and time, independently of what the
  // tracker claimed.
  const ofAttempt = played.frames.filter(
    ({ connection, packetId, at, bytes }) =>
      connection === plan!.connection &&
      ((packetId >= 600 && packetId < 700) || (packetId >= 1480 && packetId < 1500)) &&
      at <= plan!.endedAt! &&
      // Short frames of a match and of an attempt can be equal.
      bytes.length > 100,
  );
  // An empty selection would let the next expectation pass without testing anything.
  expect(ofAttempt.length).toBeGreaterThan(10);
  // Looks for the first 80 bytes of each frame in the evidence of the match. Comparing ids instead
  // of a count makes a failure name the packets that leaked into it.
  const left = ofAttempt.filter(({ bytes }) => slices[0]!.includes(bytes.subarray(0, 80)));
  expect(left.map(({ packetId }) => packetId)).toEqual([]);

  // Raid group 10544 and step 2 appear together in the battle id 1054402, which C1 compares with
  // the group.
  expect(attempts).toHaveLength(1);
  expect(attempt).toMatchObject({
    status: 'complete',
    outcome: plan!.outcome,
    battleUid: String(plan!.battleUid),
    battleId: 1054402,
    raidGroup: 10544,
    step: 2,
    battleType: { name: 'NBT_PVE_RANKING_RAID' },
    start: { result: { name: 'NEC_OK' } },
    end: { shareBp: plan!.shareBp, score: plan!.score, battleUid: String(plan!.battleUid) },
    gaveUp: false,
    checks: ALL_TRUE,
    fight: { state: 'summarised', turns: plan!.fight.turns, unexplainedHits: 0 },
    undecodableFrames: 0,
    unknownIds: 0,
    unnamedEnums: 0,
    warnings: [],
  });
  // The recording opens with the start exchange and the load, and closes with the end packet; the
  // load's answer is not among its frames.
  const ids = attempt!.frames.map(({ packetId }) => packetId);
  expect([ids.slice(0, 4), ids.at(-1), ids.includes(PID_BATTLE_LOAD_ACK)]).toEqual([
    [startRequest, startAck, PID_BATTLE_LOAD_REQ, PID_BATTLE_LOAD_COMPLETE_REQ],
    PID_BATTLE_END_NOT,
    false,
  ]);
  // Ordinals must run from 0 without gaps, in the order of the frames.
  expect(attempt!.frames.map(({ ordinal }) => ordinal)).toEqual([...ids.keys()]);
  expect(new Set(attempt!.frames.map(({ flowKey }) => flowKey))).toEqual(new Set(['0>', '0<']));
  // A body that shared the capture's bytes would keep them all alive.
  expect(attempt!.frames.every(({ body }) => body.buffer.byteLength === body.length)).toBe(true);

  // Every point of damage that the fight dealt was received by someone.
  const hits = plan!.fight.actions.flatMap((action) => ('hits' in action ? action.hits : []));
  // The total over all units is compared, so damage credited to the wrong unit would pass here;
  // the HP at the end is compared unit by unit below.
  const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
  expect(sum(attempt!.fight.units.map(({ received }) => received))).toBe(sum(hits.map((hit) => hit.damage)));
  expect(attempt!.fight.units.map(({ battleUnitId, hpEnd }) => [battleUnitId, hpEnd])).toEqual([
    ...plan!.fight.hpEnd,
  ]);

  // Deriving again from the stored input must give the same record. Comparing texts also covers
  // the order of the fields, which `toEqual` ignores.
  expect(textOf(derivePveAttempt(inputOf(attempt!), schema))).toBe(textOf(attempt!));

  // Without a sink nothing is recorded, but the same frames must still be claimed, or the evidence
  // of the match would change.
  const silent = watch(played, { sink: null });
  expect(silent.claimed).toEqual(claimed);
  expect(silent.tracker.counts()).toEqual({ ...tracker.counts(), recording: null });
  expect(silent.slices).toEqual(slices);
});

// The refused start makes no attempt, only an orphan, so five activities give four attempts.
test('each attempt of an evening has the outcome with which it was played', () => {
  const plans: ActivityPlan[] = [
    { kind: 'attempt', on: 'own', exStage: 2 },
    { kind: 'attempt', raidGroup: 10545, step: 3, exStage: 4 },
    { kind: 'attempt', finish: 'gave-up' },
    { kind: 'attempt', finish: 'refused' },
    { kind: 'attempt', finish: 'unfinished' },
  ];
  const played = playEvening({ seed: 5, activities: plans });
  const { attempts, infos, orphans, tracker } = watch(played);
  // An unfinished attempt has no end, so its score is read as 0 to match the plan.
  const told = attempts.map(({ battleUid, outcome, end }) => [battleUid, outcome, end?.score ?? 0]);
  // With no end packet the outcome cannot be told, so a planned `unfinished` is recorded as
  // `unknown`.
  const outcomeOf = (outcome: string) => (outcome === 'unfinished' ? 'unknown' : outcome);
  expect(told).toEqual(
    played.attempts.map((plan) => [String(plan.battleUid), outcomeOf(plan.outcome), plan.score]),
  );
  expect(attempts.slice(0, 2).map(({ checks }) => checks)).toEqual([ALL_TRUE, ALL_TRUE]);
  const [, , gaveUp, unfinished] = attempts;
  // Here C7 is decided, because the packet of giving up and the end both tell the turns of team B.
  expect(gaveUp).toMatchObject({
    gaveUp: true,
    checks: { ...ALL_TRUE, C7: true },
    giveUp: { turn: gaveUp!.end!.turns, winner: { name: 'BteamWin' } },
    end: { record: null, reason: { name: 'GiveUpBattle' } },
  });
  // C2 compares only the start with the load, so it holds without an end, while C1 and C3 stay
  // open.
  expect(unfinished).toMatchObject({
    status: 'unfinished',
    end: null,
    checks: { C1: null, C2: true, C3: null, 'C8-hp': null },
    fight: { state: 'partial', partial: 'unfinished', units: [] },
    warnings: ['stream-end'],
  });
  expect(orphans).toMatchObject([{ kind: 'refused', raidGroup: 10543, code: { name: 'NEC_RAID_LOCKED' } }]);
  expect(infos.map(({ afterBattleUid }) => afterBattleUid)).toContain(attempts[1]!.battleUid);
  // `textOf` throws on an undefined field, so this proves that the records have none.
  for (const record of [...attempts, ...infos, ...orphans]) expect(() => textOf(record)).not.toThrow();
  // Once the session is closed, the tracker must hold on to nothing, not even for the unfinished
  // attempt.
  expect(tracker.retained()).toEqual({ connections: 0, openAttempts: 0 });
});

/**
 * One undamaged evening with a single attempt, shared by the tests below. `whole` is its record,
 * against which the damaged or altered runs are measured.
 */
const boss = playEvening({ activities: [{ kind: 'attempt' }] });
const whole = watch(boss).attempts[0]!;

// Each row spoils one kind of packet and lists what is lost. Without the start request the raid
// group is still found. Without the load request C1 lacks an id to compare, but C2 still holds.
// Without a readable end the attempt is complete and its fight summarised, yet the C8 checks stay
// null, since they compare the fight with the end.
test.each([
  [startRequest, { start: { raidGroup: null }, raidGroup: 10543, warnings: ['start-undecodable'] }],
  [
    PID_BATTLE_LOAD_REQ,
    { battleId: 1054301, checks: { C1: null, C2: true }, warnings: ['load-undecodable'] },
  ],
  [
    PID_BATTLE_START_NOT,
    {
      fight: { state: 'partial', partial: 'undecodable' },
      undecodableFrames: 2,
      warnings: ['spawn-undecodable'],
    },
  ],
  [
    PID_BATTLE_END_NOT,
    {
      status: 'complete',
      outcome: 'unknown',
      end: null,
      checks: { C1: null, C2: true, C3: null, C4: null, C5: null, C6: null, 'C8-turns': null },
      fight: { state: 'summarised' },
      warnings: ['end-undecodable'],
    },
  ],
])('an attempt whose packet %i does not decode is recorded without its contents', (packetId, expected) => {
  const { attempts } = watch(withUndecodable(boss, packetId));
  // `toMatchObject` compares only the fields named in the row, but the array must have exactly one
  // attempt.
  expect(attempts).toMatchObject([expected]);
});

test('a fight with missing bytes leaves the checks of the fight open', () => {
  // The second turn packet lies inside the fight, so the start and the end of the attempt remain
  // readable.
  const turn = boss.frames.filter(({ packetId }) => packetId === PID_BATTLE_NEXT_TURN_NOT)[1]!;
  const { attempts } = watch(boss, {}, { lose: ({ frame, part }) => frame === turn && part === 0 });
  // C4 needs only the HP in the end packet, so it is still decided; the C8 checks need a whole
  // fight.
  expect(attempts).toMatchObject([
    {
      checks: { C4: true, 'C8-turns': null, 'C8-hp': null, 'C8-share': null },
      fight: { state: 'partial', partial: 'gap' },
      warnings: ['capture-gap'],
    },
  ]);
});

test('an attempt with too many frames keeps its opening and its end', () => {
  const { attempts, tracker } = watch(boss, { maxAttemptFrames: 10 });
  const [attempt] = attempts;
  // Ten frames fill the limit, and the end packet is kept beyond it. The overflow counts the
  // others, which is the full number less 11.
  expect(attempt!.frames).toHaveLength(11);
  expect(attempt).toMatchObject({
    overflow: whole.frames.length - 11,
    end: { score: whole.end!.score },
    fight: { partial: 'truncated' },
    warnings: ['truncated'],
  });
  expect(tracker.counts().recording).toMatchObject({ attempts: 1, overflow: attempt!.overflow });
});

test('frames are read in the order of their ordinals, and given checks replace the computed ones', () => {
  const input = inputOf(whole);
  // `toReversed` makes a copy, so `input` keeps its order for the expectations that follow. The
  // result must differ from the whole record in nothing but the order of its frames.
  const shuffled = derivePveAttempt({ ...input, frames: input.frames.toReversed() }, schema);
  expect(shuffled).toEqual({ ...whole, frames: input.frames.toReversed() });
  const checks = { C1: false, 'C8-hp': true };
  // A lost frame leaves the C8 checks open, but the given `C8-hp` stays true and the given C1
  // overrides a computed true. Checks that were not given keep their computed values.
  expect(derivePveAttempt({ ...input, lost: 1, checks }, schema).checks).toEqual({
    ...ALL_TRUE,
    ...checks,
    'C8-turns': null,
    'C8-share': null,
  });
  // An unknown mode must throw instead of giving a record without one.
  expect(() => derivePveAttempt({ ...input, mode: 'arena' }, schema)).toThrow('no PvE mode arena');
});
