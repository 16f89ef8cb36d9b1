// Plays boss fights packet by packet into a real session, with the tracker as its claimer.
import {
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_BATTLE_GIVEUP_ACK,
  PID_BATTLE_LOAD_ACK,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_BATTLE_LOAD_REQ,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_DECK_SET_ACK,
  PID_DECK_SET_REQ,
  PID_PVP_START_BATTLE_NOT,
} from '@orvane/capture';
import { describe, expect, test } from 'vitest';
import { ServerFloods } from '../server-floods.ts';
import { Traffic, type Wire } from '../session/test-traffic.ts';
import { schema } from '../test-frames.ts';
import { packetIdOf, resolvePveModes } from './modes.ts';
import { PveTracker } from './tracker.ts';
import type { PveAttempt, PveInfo, PveMode, PveOrphan, PveTrackerOptions } from './types.ts';

/** Above 2^53, so that the test notices if the id is ever turned into a number. */
const UID = 9_007_199_254_740_993n;
const OTHER_UID = UID + 2n;
const MODE = 'NBT_PVE_RANKING_RAID';
const RANKED = 'NBT_PVP_RANK_SINGLE';

function setUp(options: Partial<PveTrackerOptions> = {}) {
  const attempts: PveAttempt[] = [];
  const infos: PveInfo[] = [];
  const orphans: PveOrphan[] = [];
  const sink = {
    attempt: (attempt: PveAttempt) => attempts.push(attempt),
    info: (info: PveInfo) => infos.push(info),
    orphan: (orphan: PveOrphan) => orphans.push(orphan),
  };
  const tracker = new PveTracker({ schema, sink, ...options });
  const traffic = new Traffic({ claimer: tracker });
  const claims = (frames: FrameEvent[]) => frames.map((frame) => tracker.claimed(frame));
  /** Each recorded attempt in short: its uid less `UID`, and its first warning or its status. */
  const told = () =>
    attempts.map(({ battleUid, warnings, status }) => `${BigInt(battleUid) - UID} ${warnings[0] ?? status}`);
  return { tracker, traffic, attempts, infos, orphans, claims, told };
}

const [cosmoGate, cloister] = resolvePveModes(schema) as [PveMode, PveMode];

const logIn = (wire: Wire) => wire.server(403);
const ask = (wire: Wire) => wire.client(cosmoGate.startRequest, [10543, 2]);
const accept = (wire: Wire, result = 'NEC_OK') => wire.server(cosmoGate.startAck, [result]);
const load = (wire: Wire) => wire.client(PID_BATTLE_LOAD_REQ, [1054301]);
const loaded = (wire: Wire, uid = UID, mode = MODE) =>
  wire.server(PID_BATTLE_LOAD_ACK, ['NEC_OK', { 0: uid, 2: mode, 3: 1054301, 8: 30, 15: 2 }]);
const complete = (wire: Wire) => wire.client(PID_BATTLE_LOAD_COMPLETE_REQ, [UID]);
const turn = (wire: Wire) => wire.server(PID_BATTLE_NEXT_TURN_NOT, [[]]);
const end = (wire: Wire, uid = UID, mode = MODE) =>
  wire.server(PID_BATTLE_END_NOT, ['NEC_OK', { 1: uid, 23: mode, 24: 'Normal' }]);
const info = (wire: Wire) => wire.server(cosmoGate.infoAck!, ['NEC_OK', 5]);

function enter(wire: Wire, uid = UID): FrameEvent[] {
  return [ask(wire), accept(wire), load(wire), loaded(wire, uid), complete(wire)];
}

describe('the way into a fight', () => {
  test('is claimed from the start request to the end, and nothing after it', () => {
    const { traffic, claims, attempts, tracker } = setUp();
    const wire = traffic.wire(50_000);
    expect(claims([...enter(wire), turn(wire), end(wire)])).toEqual(Array(7).fill(true));
    expect(claims([turn(wire), load(wire), loaded(wire)])).toEqual([false, false, false]);
    expect(attempts).toMatchObject([{ battleUid: String(UID), start: { exStage: 2 }, checks: { C2: true } }]);
    expect(tracker.counts()).toMatchObject({
      claimed: { family: 2, load: 2, battle: 2, end: 1, deck: 0 },
      modes: { 'cosmo-gate': { starts: 1, attempts: 1, complete: 1, unfinished: 0 } },
      recording: { attempts: 1, failed: 0 },
    });
  });

  test('ends with a refusal, even if that does not decode', () => {
    const { traffic, orphans, claims, tracker } = setUp();
    const wire = traffic.wire(50_000);
    for (const refuse of [
      () => accept(wire, 'NEC_RAID_LOCKED'),
      () => wire.server(cosmoGate.startAck, Uint8Array.of(1)),
    ]) {
      ask(wire);
      wire.server(cloister.startAck, ['NEC_OK']);
      refuse();
      accept(wire);
      expect(claims([load(wire), loaded(wire)])).toEqual([false, false]);
    }
    expect(orphans).toMatchObject([
      { kind: 'refused', raidGroup: 10543, code: { name: 'NEC_RAID_LOCKED' } },
      { kind: 'refused', raidGroup: 10543, code: null },
    ]);
    expect(tracker.counts()).toMatchObject({ undecodable: 1, modes: { 'cosmo-gate': { refused: 2 } } });
  });

  test.each([
    [RANKED, UID],
    [MODE, 0n],
  ])('leads nowhere when the server loads a battle of %s with id %i', (mode, uid) => {
    const { traffic, orphans, claims } = setUp();
    const wire = traffic.wire(50_000);
    ask(wire);
    accept(wire);
    load(wire);
    expect(claims([loaded(wire, uid, mode), turn(wire)])).toEqual([false, false]);
    expect(orphans).toMatchObject([{ kind: 'tag-mismatch', code: { name: mode } }]);
  });

  test('is claimed for other modes too, but not recorded', () => {
    const { traffic, attempts, claims, tracker } = setUp();
    const wire = traffic.wire(50_000);
    const frames = [
      wire.client(cloister.startRequest, [1]),
      wire.server(cloister.startAck, ['NEC_OK']),
      load(wire),
      loaded(wire, UID, 'NBT_PVE_CLOISTER'),
      turn(wire),
      end(wire, UID, 'NBT_PVE_CLOISTER'),
    ];
    expect(claims(frames)).toEqual(Array(6).fill(true));
    expect(attempts).toEqual([]);
    expect(tracker.counts().modes.cloister).toMatchObject({ attempts: 1, complete: 1 });
  });

  test('includes boss-fight decks and ranking pages', () => {
    const { traffic, claims, tracker } = setUp();
    const wire = traffic.wire(50_000);
    const decks = ['RankingRaid', 'PvpRank'].map((type) => wire.client(PID_DECK_SET_REQ, [[type]]));
    const answers = ['RankingRaid', 'PvpRank'].map((type) =>
      wire.server(PID_DECK_SET_ACK, ['NEC_OK', [[type]]]),
    );
    const page = wire.client(packetIdOf(schema, 'kNetPacket_RANKING_RAID_TOTAL_RANKING_LIST_REQ'), [1]);
    expect(claims([...decks, ...answers, page])).toEqual([true, false, true, false, true]);
    expect(tracker.counts()).toMatchObject({ pagesDropped: 1, claimed: { deck: 2, family: 1 } });
  });
});

describe('an attempt', () => {
  test('ends on whatever connection carries its end', () => {
    const { traffic, told, claims } = setUp();
    const [raid, lobby] = [traffic.wire(50_001), traffic.wire(50_000)];
    enter(raid);
    expect(claims([end(lobby), turn(raid)])).toEqual([true, false]);
    expect(told()).toEqual(['0 complete']);
  });

  test('is closed as unfinished a tick after 1800 seconds without a frame', () => {
    const { traffic, told, tracker, claims } = setUp();
    const wire = traffic.wire(50_000);
    enter(wire);
    traffic.wait(1000);
    turn(wire);
    traffic.wait(1800);
    // The time of another network adapter does not count.
    traffic.session.advance(traffic.now + 3_600_000_000n, 1);
    expect([told(), tracker.retained().openAttempts]).toEqual([[], 1]);
    traffic.wait(0, 1n);
    expect([told(), tracker.retained().openAttempts]).toEqual([['0 timeout'], 0]);
    expect(claims([turn(wire)])).toEqual([false]);
  });

  test('keeps a limited number of frames, and always the one that gives up the fight', () => {
    const { traffic, attempts } = setUp({ maxAttemptFrames: 8 });
    const [first, second] = [traffic.wire(50_000), traffic.wire(50_001)];
    enter(first);
    for (let i = 0; i < 10; i++) turn(first);
    for (let i = 0; i < 100; i++) first.server(PID_BATTLE_GIVEUP_ACK, ['NEC_OK', ['BteamWin', 0, 7]]);
    end(first);
    expect(attempts[0]).toMatchObject({ giveUp: { turn: 7 }, status: 'complete' });
    expect(attempts[0]!.frames).toHaveLength(8 + 1 + 1);

    enter(second, OTHER_UID);
    const frame = turn(second);
    const long = { ...frame, body: new Uint8Array(16 * 1024 * 1024) };
    for (let i = 0; i < 2; i++) traffic.feed({ ...long });
    end(second, OTHER_UID);
    expect(attempts[1]).toMatchObject({ overflow: 1, warnings: ['truncated'] });
  });

  test('is closed when its connection opens a third one, or when the capture ends', () => {
    const { traffic, told, tracker } = setUp();
    const wire = traffic.wire(50_000);
    for (const uid of [UID, UID + 1n, UID + 2n]) enter(wire, uid);
    expect(told()).toEqual(['0 capped']);
    traffic.close();
    expect(told()).toEqual(['0 capped', '1 stream-end', '2 stream-end']);
    expect(tracker.counts()).toMatchObject({ capped: 1, modes: { 'cosmo-gate': { unfinished: 3 } } });
  });

  test('leaves its connection to a ranked match, and still ends by its id', () => {
    const { traffic, told, claims } = setUp();
    const wire = traffic.wire(50_000);
    enter(wire);
    const start = wire.server(PID_PVP_START_BATTLE_NOT, [{ 4: [OTHER_UID, 1, RANKED] }]);
    expect(claims([start, turn(wire), end(wire, OTHER_UID, RANKED), end(wire)])).toEqual([
      false,
      false,
      false,
      true,
    ]);
    expect(told()).toEqual(['0 complete']);
    expect(traffic.look().course).toContain('match-1 ended');
  });

  test('ends with an end that does not decode, unless a ranked match may own it', () => {
    const { traffic, told, claims } = setUp();
    const wire = traffic.wire(50_000);
    const arena = traffic.wire(50_001);
    enter(wire);
    arena.server(PID_PVP_START_BATTLE_NOT, [{ 4: [OTHER_UID, 1, RANKED] }]);
    expect(claims([wire.server(PID_BATTLE_END_NOT, Uint8Array.of(1))])).toEqual([false]);
    end(arena, OTHER_UID, RANKED);
    expect(claims([wire.server(PID_BATTLE_END_NOT, Uint8Array.of(1))])).toEqual([true]);
    expect(told()).toEqual(['0 end-undecodable']);
  });
});

describe('a lost connection', () => {
  /** Begins some attempts, loses all their connections at once, and later logs in on a new connection. */
  function lose(count: number, seconds: number, ticks = 0n) {
    const world = setUp();
    const { traffic } = world;
    for (let place = 0; place < count; place++) enter(traffic.wire(50_000 + place), UID + BigInt(place));
    for (let place = 0; place < count; place++) traffic.wire(50_000 + place).expire('rst');
    traffic.wait(seconds, ticks);
    const again = traffic.wire(50_010);
    logIn(again);
    return { ...world, again };
  }

  test.each([
    [1, 300, 0n, true],
    [1, 300, 1n, false],
    [2, 10, 0n, false],
  ])('of %i attempts, %i s and %i ticks ago, is continued: %s', (count, seconds, ticks, isTaken) => {
    const { again, claims, tracker, told, attempts } = lose(count, seconds, ticks);
    expect(claims([complete(again), turn(again)])).toEqual([isTaken, isTaken]);
    expect(tracker.counts().rejoins).toBe(isTaken ? 1 : 0);
    expect(claims([end(again)])).toEqual([true]);
    expect(told()).toEqual(['0 complete']);
    const flows = new Set(attempts[0]!.frames.map(({ flowKey }) => flowKey));
    expect(flows).toEqual(new Set(isTaken ? ['0>', '0<', '1>', '1<'] : ['0>', '0<', `${count}<`]));
    expect(tracker.retained()).toMatchObject({ openAttempts: count - 1 });
  });

  test('is not continued by a later fight, after the computer slept', () => {
    const { again, told } = lose(1, 7200);
    complete(again);
    turn(again);
    end(again, OTHER_UID);
    expect(told()).toEqual(['0 timeout', '2 end-only']);
  });

  test('is not continued without a login, or while a ranked match is in battle', () => {
    const { traffic, again, claims } = lose(1, 10);
    expect(claims([complete(traffic.wire(50_011))])).toEqual([false]);
    traffic.wire(50_012).server(PID_PVP_START_BATTLE_NOT, [{ 4: [OTHER_UID, 1, RANKED] }]);
    expect(claims([complete(again)])).toEqual([false]);
  });
});

describe('an end without a known attempt', () => {
  test('explains the battle frames that the capture joined in the middle', () => {
    const { traffic, told, attempts, tracker } = setUp();
    const wire = traffic.wire(50_000);
    turn(wire);
    wire.server(PID_BATTLE_GIVEUP_ACK, ['NEC_OK', ['BteamWin', 0, 7]]);
    end(wire);
    // The session must not warn of these frames, even if another fight begins.
    load(wire);
    wire.expire('fin');
    expect(traffic.look().warnings).toEqual([]);
    expect(told()).toEqual(['0 end-only']);
    expect(attempts[0]!.frames.map(({ ordinal, packetId }) => [ordinal, packetId])).toEqual([
      [0, PID_BATTLE_GIVEUP_ACK],
      [1, PID_BATTLE_END_NOT],
    ]);
    expect(attempts[0]).toMatchObject({
      start: null,
      giveUp: { turn: 7 },
      fight: { state: 'no-fight' },
      checks: { C1: null, C2: null, C3: false, 'C8-turns': null },
    });
    expect(tracker.counts()).toMatchObject({ joinedFrames: 2, modes: { 'cosmo-gate': { endOnly: 1 } } });
    expect(tracker.claimedHeadless('none')).toBe(false);

    const next = traffic.wire(50_000);
    turn(next);
    next.expire('fin');
    expect(traffic.look().warnings).toHaveLength(1);
  });

  test('claims the load of a fight whose start was never seen accepted, and all that followed', () => {
    const { traffic, claims, told } = setUp();
    const wire = traffic.wire(50_000);
    ask(wire);
    const frames = [load(wire), loaded(wire), complete(wire), turn(wire)];
    expect(claims(frames)).toEqual([false, false, false, false]);
    end(wire);
    expect(claims(frames)).toEqual([true, true, true, true]);
    expect(told()).toEqual(['0 end-only']);
  });

  test('is left to a ranked match that has its id or may have it', () => {
    const { traffic, claims, attempts } = setUp();
    const arena = traffic.wire(50_001);
    arena.server(PID_PVP_START_BATTLE_NOT, [{ 4: [UID, 1, RANKED] }]);
    expect(claims([end(arena, 0n), end(arena, OTHER_UID, RANKED), end(arena)])).toEqual([
      false,
      false,
      false,
    ]);
    expect(attempts).toEqual([]);
  });
});

test('after a flood of ends, few are recorded and the others only counted', () => {
  const { traffic, attempts, tracker } = setUp({ floods: new ServerFloods() });
  const wire = traffic.wire(50_000);
  for (let n = 0n; n < 100n; n++) end(wire, UID + n);
  expect(attempts).toHaveLength(32);
  expect(tracker.counts().recording).toMatchObject({ attempts: 32, failed: 68 });
});

test("a standing is held until its connection is known to be the player's own", () => {
  const { traffic, infos, tracker } = setUp();
  const [own, other] = [traffic.wire(50_000), traffic.wire(50_001)];
  info(own);
  for (let count = 0; count < 9; count++) info(other);
  expect([infos.length, tracker.counts().recording!.infosDropped]).toEqual([0, 1]);
  enter(own);
  end(own);
  info(own);
  expect(infos.map(({ afterBattleUid }) => afterBattleUid)).toEqual([null, String(UID)]);
  other.expire('fin');
  expect(tracker.counts().recording).toMatchObject({ infos: 2, infosDropped: 9 });
  own.expire('fin');
  expect(tracker.retained()).toEqual({ connections: 0, openAttempts: 0 });
});

describe('a failure while a record is made or handed on', () => {
  const fail = () => {
    throw new Error('out of order');
  };
  test.each<[string, Partial<PveTrackerOptions>, number]>([
    ['in the sink', { sink: { attempt: fail, info: fail, orphan: fail } }, 6],
    [
      'in the derivation',
      { schema: Object.defineProperty({ ...schema }, 'schema_version', { get: fail }) },
      4,
    ],
  ])('%s loses the record, but changes no claim', (_, options, failed) => {
    const play = (world: ReturnType<typeof setUp>) => {
      const wire = world.traffic.wire(50_000);
      const frames = [...enter(wire), turn(wire), end(wire), info(wire), end(wire, OTHER_UID)];
      frames.push(ask(wire), accept(wire, 'NEC_RAID_LOCKED'), ...enter(wire), turn(wire));
      world.traffic.wait(1801);
      frames.push(...enter(wire), turn(wire));
      world.traffic.close();
      return { claims: world.claims(frames), counts: { ...world.tracker.counts(), recording: null } };
    };
    const world = setUp(options);
    expect(play(world)).toEqual(play(setUp()));
    expect(world.tracker.counts().recording).toMatchObject({ attempts: 0, failed });
  });
});

test('a protocol without the modes is refused', () => {
  expect(() => new PveTracker({ schema: { classes: {}, enums: {}, packet_ids: {} } })).toThrow(
    'schema unknown: no packet kNetPacket_RANKING_RAID_PREVIEW_REQ',
  );
});
