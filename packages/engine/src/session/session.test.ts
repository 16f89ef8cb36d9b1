/*
 * Feeds made-up traffic to a session and checks what it reports: which connection carries what,
 * where ends, ratings and held frames go, and when a match closes, is finalised or is held. A test
 * opens connections with `wire`, sends frames from either side, moves the clock with `wait`, and
 * reads the outcome with `look`, which returns what was reported since the look before. The order
 * of frames, waits and looks is therefore part of what is tested. Many waits stop exactly at a
 * limit and then go one tick past it, so a change from "at" to "after" makes a test fail.
 */
import {
  PID_ARENA_CONNECTION_EXPIRED_NOT,
  PID_ARENA_MATCH_NOT,
  PID_ARENA_MATCHING_START_NOT,
  PID_ARENA_RECONNECT_ACK,
  PID_ARENA_RECONNECT_REQ,
  PID_ARENA_VERIFY_ACK,
  PID_BATTLE_END_NOT,
  PID_BATTLE_GIVEUP_ACK,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_SELECT_SKILL_NOT,
  PID_BATTLE_SELECT_SKILL_REQ,
  PID_DRAFT_SNAPSHOT,
  PID_HEART_BEAT_ACK,
  PID_HEART_BEAT_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_HISTORY_ACK,
  PID_RANK_PVP_DATA_ACK,
  PID_VERIFY_REQ,
  ticksToIsoString,
} from '@orvane/capture';
import { expect, test } from 'vitest';
import { holdKind } from '../hold-kinds.ts';
import { endBody, historyBody, ratingBody, startBody, Traffic } from './test-traffic.ts';

/** Above 2^53, so that the test notices if the id is ever turned into a number. */
const ID = 9_007_199_254_740_993n;
/**
 * Odd like `ID`, and above 2^53, so a number cannot hold it either: 9007199254740995 would become
 * 9007199254740996.
 */
const OTHER_ID = ID + 2n;

// ---- Which connection is what. ----

test('a match runs from its queue to its close, and is finalised by the next rating', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  const arena = traffic.wire(50_001);
  // Nothing from the server has come on this connection yet, so the heartbeat is held. The rating,
  // a server frame without a verify request before it, releases it to the lobby, which is why it
  // still counts among the match's frames.
  lobby.client(PID_HEART_BEAT_REQ);
  arena.queue();
  arena.server(PID_ARENA_MATCH_NOT);
  arena.server(PID_DRAFT_SNAPSHOT);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  arena.server(PID_BATTLE_NEXT_TURN_NOT);
  // The end comes on the lobby's connection, but it names the match by id. Ends bypass the routing
  // by connection, hence `endTransport` below.
  lobby.server(PID_BATTLE_END_NOT, endBody(ID));
  arena.server(PID_ARENA_CONNECTION_EXPIRED_NOT);
  expect(traffic.look().course).toEqual([
    'match-1 opened queueing',
    'match-1 matched',
    'match-1 drafting',
    'match-1 in-battle',
    'match-1 ended',
    'match-1 closed',
  ]);
  // Closed is not yet finalised: the match stays among the open ones, so that a late rating can
  // still join it.
  expect(traffic.session.openMatches()).toMatchObject([
    { key: 'match-1', state: 'closed', matchId: String(ID) },
  ]);

  // One packet gives two observations, the rotation list before the rating, and both carry the key
  // of the match that they finalise.
  lobby.server(PID_RANK_PVP_DATA_ACK, ratingBody(1500));
  const { course, closed, observations } = traffic.look();
  expect(course).toEqual(['match-1 done 1694']);
  expect(observations).toMatchObject([
    { kind: 'rotation-list' },
    { kind: 'rating', rating: 1500, matchKey: 'match-1' },
  ]);
  // `queue` sends three frames, so the arena has 3 + 5 = 8 of them, and the lobby's 3 make 11.
  expect(closed[0]).toMatchObject({
    matchId: String(ID),
    connections: {
      battle: { clientPort: 50_001, serverPort: 9301, ipVersion: 4 },
      lobby: { clientPort: 50_000, serverPort: 9301 },
      endTransport: 'separate-server-connection',
    },
    // Three frames of the lobby (heartbeat, end and rating), and the verify request and seven more frames of the arena.
    counts: { frames: 11, unknownPacketIds: 0, matchFrames: 8 },
    evidence: { path: null, bytes: 0, packets: 11 },
  });
  expect(traffic.session.openMatches()).toEqual([]);
});

test("a match begins with the server's verify acknowledgement, even if that was captured before the client's request", () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  // A server frame without a verify request before it normally ends the holding. The
  // acknowledgement is excepted, so it is still held 30 s later, when the matching start opens the
  // match, and the match takes its start time from it.
  const { arrivalTicks } = arena.server(PID_ARENA_VERIFY_ACK);
  arena.client(PID_VERIFY_REQ, [77n]);
  traffic.wait(30);
  arena.server(PID_ARENA_MATCHING_START_NOT);
  const startedAt = ticksToIsoString(arrivalTicks, 1_000_000);
  expect(traffic.session.openMatches()).toMatchObject([{ startedAt }]);
});

test("a new connection's frames are held until the server speaks, or until there are 64 after a verify request", () => {
  const traffic = new Traffic();
  const verified = traffic.wire(50_001);
  verified.client(PID_VERIFY_REQ, [77n]);
  // With the request these make 64 frames. Since the client has named itself, heartbeats from the
  // server do not release them either.
  for (let i = 0; i < 63; i++) verified.server(i % 2 ? PID_ARENA_VERIFY_ACK : PID_HEART_BEAT_ACK);
  const owner = traffic.wire(50_002);
  owner.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  // All 64 frames are still held: the lobby has got none of them.
  expect(traffic.session.stats.matchesOpened).toBe(1);
  // 65 frames are more than the 64 allowed, so the connection is taken for a lobby and all are
  // released. Had that happened at the 64th, this frame would not test the limit.
  verified.server(PID_RANK_HISTORY_ACK, historyBody([ID]));
  // The 65th frame gives the lobby all of them.
  expect(traffic.look().observations).toMatchObject([
    { kind: 'rank-history', matchKey: 'match-1', entriesInAck: 1 },
  ]);

  // This client sends no verify request, so the server's first frame other than an acknowledgement
  // releases what is held. The rating counts as foreign because this connection has no heartbeats,
  // while the one above has.
  const plain = traffic.wire(50_003);
  plain.client(202);
  plain.server(PID_ARENA_VERIFY_ACK);
  plain.server(PID_RANK_PVP_DATA_ACK, ratingBody(1400));
  expect(traffic.session.stats.foreignObservations).toBe(1);
});

test('the frames that a connection holds go to the match that it opens, and not to the lobby of the match before', () => {
  const traffic = new Traffic();
  traffic.wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  const next = traffic.wire(50_002);
  next.client(PID_VERIFY_REQ, [77n]);
  // Held because of the verify request before it. If it were passed on at once, it would be
  // reported for match-1, the match then in battle.
  next.server(PID_RANK_HISTORY_ACK, historyBody([ID]));
  next.server(PID_ARENA_MATCHING_START_NOT);
  expect(traffic.look().observations).toMatchObject([{ matchKey: 'match-2' }]);
});

test('a match takes back the frames that its connection gave to the lobby before', () => {
  const traffic = new Traffic();
  const conn = traffic.wire(50_001);
  conn.client(PID_VERIFY_REQ, [77n]);
  conn.server(PID_ARENA_VERIFY_ACK);
  // Request, acknowledgement and 63 heartbeats make 65 frames, one above the limit, so the
  // connection becomes a lobby. With one heartbeat fewer they would still be held, and there would
  // be nothing to take back.
  for (let i = 0; i < 63; i++) conn.server(PID_HEART_BEAT_ACK);
  conn.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.close();
  const [match] = traffic.look().closed;
  expect(match!.warnings[0]).toBe(
    'connection first taken for the lobby: 65 frame(s) it carried before its 1609 were taken back from the lobby window',
  );
  // The 65 frames taken back and the start itself.
  expect(match!.counts.frames).toBe(66);
});

test('a battle without a match makes its connection headless, and is warned of once', () => {
  const traffic = new Traffic();
  const late = traffic.wire(50_001);
  // No match is in battle, so this server frame turns the connection headless. The run begins with
  // it, and the next two frames raise it to 3.
  late.server(PID_BATTLE_NEXT_TURN_NOT);
  late.server(PID_BATTLE_SELECT_SKILL_NOT);
  late.client(PID_BATTLE_SELECT_SKILL_REQ);
  // The count is told when the run is over, not while it still grows.
  expect(traffic.look().warnings).toEqual([]);
  // A rating is lobby traffic, which ends the headless run. The connection becomes a lobby, and
  // the same packet is then observed like any other: a rotation list and a rating.
  late.server(PID_RANK_PVP_DATA_ACK, ratingBody(1500));
  const { warnings, observations } = traffic.look();
  expect(warnings).toEqual([
    '3 frame(s) of a battle no open match carried (one the capture joined after it started, or one that outlived the ' +
      'match closed for it) on v4 203.0.113.7:9301>10.0.0.5:50001 were left out of every match',
  ]);
  expect(observations).toHaveLength(2);

  // Now that it carries the lobby's traffic, its battles are outside ranked play.
  late.server(PID_BATTLE_NEXT_TURN_NOT);
  // The end of the connection is what brings the warning about its lobby battle; until then the
  // frames are just counted.
  late.expire('fin');
  expect(traffic.look().warnings).toEqual([
    '1 battle frame(s) the lobby connection v4 203.0.113.7:9301>10.0.0.5:50001 carried while no match was in battle ' +
      '(a battle outside ranked play) were left out of every match',
  ]);
  expect(traffic.session.stats).toMatchObject({ headlessFramesDropped: 3, lobbyBattleFramesDropped: 1 });
});

test("a rating without heartbeats beside the player's own lobby is another account's", () => {
  const traffic = new Traffic();
  const scanner = traffic.wire(50_009);
  // With no other lobby in sight, a rating is accepted even from a connection without heartbeats.
  scanner.server(PID_RANK_PVP_DATA_ACK, ratingBody(1));
  expect(traffic.look().observations).toHaveLength(2);
  // The heartbeat marks its connection before the frame is held, so one client frame is enough to
  // make the scanner's next rating foreign.
  traffic.wire(50_000).client(PID_HEART_BEAT_REQ);
  scanner.server(PID_RANK_PVP_DATA_ACK, ratingBody(2));
  expect(traffic.look().observations).toEqual([]);
  expect(traffic.session.stats.foreignObservations).toBe(1);
});

// ---- Where a battle's end goes. ----

/** Two matches in battle; the second has no id, since its start is lost. */
function twoBattles() {
  const traffic = new Traffic();
  const first = traffic.wire(50_001);
  first.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  const second = traffic.wire(50_002);
  // The queue opens match-2, and the turn puts it in battle although no start came. It therefore
  // awaits an end but has no id.
  second.queue();
  second.server(PID_BATTLE_NEXT_TURN_NOT);
  // Discards the steps that led here, so that each test sees just what its own ends cause.
  traffic.look();
  return { traffic, first, second };
}

test('an end goes to the match it names, and a second one causes a warning', () => {
  const { traffic, first, second } = twoBattles();
  // Sent on match-2's connection on purpose: the id decides, not the connection.
  second.server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look().course).toEqual(['match-1 ended']);
  first.server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look()).toMatchObject({
    course: [],
    warnings: [`A second BATTLE_END_NOT for match ${ID} was ignored`],
  });
});

test('an end with an unknown id goes to the only match that has no id yet', () => {
  const { traffic, second } = twoBattles();
  // No match has this id, but match-2 has none at all, so it takes the end and adopts the id. It
  // is held all the same, since its start is lost.
  second.server(PID_BATTLE_END_NOT, endBody(OTHER_ID));
  expect(traffic.look().course).toEqual(['match-2 ended']);
  traffic.close();
  expect(traffic.look().closed[1]).toMatchObject({ matchId: String(OTHER_ID), status: 'held' });
});

test('an end without an id goes to the only match that awaits one, or to none', () => {
  const { traffic, first } = twoBattles();
  // An id of 0 counts as no id. Both matches await an end, and even though the frame comes on
  // match-1's own connection, the session does not choose between them.
  first.server(PID_BATTLE_END_NOT, endBody(0n));
  expect(traffic.look()).toMatchObject({
    course: [],
    warnings: [
      'BATTLE_END_NOT without a match id matched no open match: no single match awaiting an end (2 candidates)',
    ],
  });
  // Once match-1 has its end, match-2 is the single candidate left, so the same end without an id
  // now finds its match.
  first.server(PID_BATTLE_END_NOT, endBody(ID));
  first.server(PID_BATTLE_END_NOT, endBody(0n));
  expect(traffic.look().course).toEqual(['match-1 ended', 'match-2 ended']);
});

test('an end is taken by id on another client address, and never from another interface', () => {
  const { traffic } = twoBattles();
  traffic.wire(50_003, { interfaceId: 1 }).server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look()).toMatchObject({
    course: [],
    warnings: [
      `BATTLE_END_NOT for match ${ID} arrived on capture interface 1, not the match's interface 0: an end cannot be ` +
        'ordered across capture interfaces',
      `BATTLE_END_NOT for match ${ID} was refused by the match it names (match-1): it arrived on another capture interface`,
    ],
  });
  // Same interface, other client address: accepted. It also shows that the refused end did not use
  // up the match's place for one.
  traffic.wire(50_003, { client: '10.0.0.6' }).server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look().course).toEqual(['match-1 ended']);
});

test('if a match was captured twice, each end goes to the copy that it fits best', () => {
  const traffic = new Traffic();
  traffic.wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.wire(50_002, { client: '10.0.0.6' }).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.wire(50_003, { interfaceId: 1 }).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.look();
  for (const place of [{ interfaceId: 1 }, { client: '10.0.0.6' }, { client: '10.0.0.7' }])
    traffic.wire(50_000, place).server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look().course).toEqual(['match-3 ended', 'match-2 ended', 'match-1 ended']);
});

test('an early end waits 30 seconds for the start that it names, and not a tick longer', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  lobby.server(PID_BATTLE_END_NOT, endBody(ID));
  // Exactly 30 s, which is still in time.
  traffic.wait(30);
  // The time of another network adapter does not count.
  expect(traffic.session.advance(traffic.now + 100_000_000n, 1)).toEqual([]);
  expect(traffic.look().warnings).toEqual([]);
  // The end that waited is applied while the match opens, so its step is reported first and the
  // match opens in the state "ended".
  traffic.wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  expect(traffic.look().course).toEqual(['match-1 ended', 'match-1 opened ended']);

  lobby.server(PID_BATTLE_END_NOT, endBody(OTHER_ID));
  lobby.server(PID_BATTLE_END_NOT, endBody(OTHER_ID + 2n));
  // One tick past the limit gives up both ends, each with its own warning.
  traffic.wait(30, 1n);
  expect(traffic.look().warnings).toEqual([
    `BATTLE_END_NOT for match ${OTHER_ID} matched no open match: no match with this id opened within 30 s`,
    `BATTLE_END_NOT for match ${OTHER_ID + 2n} matched no open match: no match with this id opened within 30 s`,
  ]);
  // The stream closes before the 30 s are over, so the message names another cause.
  lobby.server(PID_BATTLE_END_NOT, endBody(OTHER_ID));
  traffic.close();
  expect(traffic.look().warnings.at(-1)).toBe(
    `BATTLE_END_NOT for match ${OTHER_ID} matched no open match: no match with this id opened before the end of the stream`,
  );
  // Two ends that waited too long and one left at the close. The very first end found its match
  // and is not counted.
  expect(traffic.session.stats.orphanEnds).toBe(3);
});

// ---- How a match closes. ----

test('a repeated start is ignored, and another start begins the next match', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.queue();
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  expect(traffic.look()).toMatchObject({
    course: ['match-1 opened queueing', 'match-1 in-battle'],
    warnings: [`duplicate PVP_START_BATTLE_NOT for match ${ID} ignored`],
  });
  // A start with another id on the same connection closes match-1 as restarted, without a wait for
  // a rating.
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(OTHER_ID));
  const { course, closed } = traffic.look();
  expect(course).toEqual(['match-1 closed', 'match-1 done restarted', 'match-2 opened in-battle']);
  // Three frames of the queue and the first start. Neither the repeated start nor the one that
  // opens match-2 is counted here.
  expect(closed[0]!.counts.frames).toBe(4);
  traffic.close();
  expect(traffic.look().closed[0]!.warnings).toContain(
    "battle connection's ARENA_VERIFY (1687) went with the match it carried before this one: the collecting player " +
      'could not be identified from it',
  );
});

test('a queue that ends before its battle is abandoned, and its lobby frames wait for the next match', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  const arena = traffic.wire(50_001);
  arena.queue();
  // A server frame on a connection without a verify request, so it goes to the lobby at once. It
  // outlives the abandoned match, and with the start it makes the 2 frames of the next one.
  lobby.server(PID_HEART_BEAT_ACK);
  arena.server(PID_ARENA_CONNECTION_EXPIRED_NOT);
  expect(traffic.look().course).toEqual(['match-1 opened queueing', 'match-1 abandoned']);
  traffic.wire(50_002).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.close();
  expect(traffic.look().closed).toMatchObject([{ counts: { frames: 2 } }]);
  expect(traffic.session.stats).toMatchObject({ abandoned: 1, matchesClosed: 1 });
});

// Four frames mean that the queue's three were still there when the start came; one means that the
// queue was given up and the start opened a match alone. After 1800 s of silence the queue still
// counts, a tick later it does not, and after a proper close even 10 s are too long.
test.each([
  ['idle', 1800, 0n, 4],
  ['idle', 1800, 1n, 1],
  ['fin', 10, 0n, 1],
] as const)(
  'a queue ended by %s waits %i s and %i ticks: the next match has %i frames',
  (reason, seconds, ticks, frames) => {
    const traffic = new Traffic();
    const arena = traffic.wire(50_001);
    arena.queue();
    arena.expire(reason);
    traffic.wait(seconds, ticks);
    arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
    traffic.close();
    expect(traffic.look().closed).toMatchObject([{ counts: { frames } }]);
  },
);

test('a match is closed and finalised only after the last tick of its time', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  // Two limits follow each other: 1800 s until the match closes, then 120 s until it is finalised.
  // Both are inclusive, so the step comes with the extra tick.
  traffic.wait(1800);
  expect(traffic.look().course).toEqual(['match-1 opened in-battle']);
  traffic.wait(0, 1n);
  expect(traffic.look().course).toEqual(['match-1 closed']);
  traffic.wait(120);
  // The clock of interface 1 runs 1000 s ahead, yet it must not finalise a match of interface 0.
  expect(traffic.session.advance(traffic.now + 1_000_000_000n, 1)).toEqual([]);
  expect(traffic.look().course).toEqual([]);
  traffic.wait(0, 1n);
  expect(traffic.look().course).toEqual(['match-1 done unfinished-timeout']);
});

test('a fight that goes on over a new connection is waited for', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  const arena = traffic.wire(50_001);
  lobby.client(PID_HEART_BEAT_REQ);
  arena.queue();
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  arena.expire('rst');
  const again = traffic.wire(50_002);
  again.client(PID_VERIFY_REQ, [77n]);
  again.client(PID_ARENA_RECONNECT_REQ);
  again.server(PID_ARENA_RECONNECT_ACK);
  // A battle frame from the server while a match is in battle on this interface makes the
  // connection its reconnect. That the match's own connection has expired does not rule it out.
  again.server(PID_BATTLE_NEXT_TURN_NOT);
  // This rating would finalise a closed match, but the fight goes on elsewhere. Nor do the 500 s
  // that follow, far more than the usual 120.
  lobby.server(PID_RANK_PVP_DATA_ACK, ratingBody(1500));
  traffic.wait(500);
  expect(traffic.look().course).toEqual(['match-1 opened queueing', 'match-1 in-battle', 'match-1 closed']);
  again.server(PID_BATTLE_GIVEUP_ACK);
  again.server(PID_BATTLE_END_NOT, endBody(ID));
  lobby.server(PID_RANK_PVP_DATA_ACK, ratingBody(1510));
  const { course, closed } = traffic.look();
  expect(course).toEqual(['match-1 ended', 'match-1 done connection-expired']);
  expect(closed[0]!.extras).toMatchObject({ giveUpAckSeen: true, surrendered: true });
  expect(closed[0]!.warnings).toContain(
    '1 battle frame(s) another connection carried while this match was in battle (a reconnect) are in its evidence ' +
      "slice and the Battle tab but not in the match record: decoder reads a match's turns from its own connection only",
  );
});

test('a fight without an end is finalised half an hour after its start, even if it went on over another connection', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.wait(900);
  arena.expire('rst');
  traffic.wire(50_002).server(PID_BATTLE_NEXT_TURN_NOT);
  traffic.look();
  // Brings the time since the start to exactly 1800 s; one more tick ends the wait for the
  // reconnect.
  traffic.wait(900);
  expect(traffic.look().course).toEqual([]);
  traffic.wait(0, 1n);
  expect(traffic.look().course).toEqual(['match-1 done connection-expired']);
});

test('a fight that seems too long because the clock was set forward can still end, over another connection too', () => {
  const traffic = new Traffic();
  traffic.wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  // Ten hours close the match, but the clock may simply have been moved, so the fight may still go
  // on. The 500 s below show that the reconnect keeps it from being finalised.
  traffic.wait(36_000);
  const again = traffic.wire(50_002);
  again.server(PID_BATTLE_NEXT_TURN_NOT);
  traffic.wait(500);
  again.server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look().course).toEqual(['match-1 opened in-battle', 'match-1 closed', 'match-1 ended']);
});

test('a fight can go on over its own connection, which only seemed silent because the clock was set forward', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.wait(1700);
  arena.expire('idle');
  arena.server(PID_BATTLE_NEXT_TURN_NOT);
  // 1700 + 200 = 1900 s since the start, and more than 120 s since the connection expired, yet the
  // match still takes its end.
  traffic.wait(200);
  arena.server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look().course).toEqual(['match-1 opened in-battle', 'match-1 closed', 'match-1 ended']);
});

test('a match in battle is not closed by other matches, however many there are', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  // Opens a hundred more matches. The space in the filter `'match-1 '` keeps out the steps of
  // match-10 to match-19 and of match-100.
  for (let n = 0; n < 100; n++) traffic.wire(50_002 + n).queue();
  arena.server(PID_BATTLE_END_NOT, endBody(ID));
  expect(traffic.look().course.filter((step) => step.startsWith('match-1 '))).toEqual([
    'match-1 opened in-battle',
    'match-1 ended',
  ]);
});

test('the end of the stream closes every open match', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.wire(50_002).queue();
  // The end of the connection alone reports nothing. `close` does, and match-2, which had no
  // battle, is abandoned instead of finalised.
  arena.expire('end');
  expect(traffic.look().course).toEqual(['match-1 opened in-battle', 'match-2 opened queueing']);
  traffic.close();
  expect(traffic.look().course).toEqual([
    'match-1 closed',
    'match-1 done session-closed',
    'match-2 abandoned',
  ]);
});

test('without packets, a session closes a match at the time of its last frame', () => {
  // The frame comes from another traffic, so this session gets the frame without its packets and
  // has just the frame's own time to go by.
  const frame = new Traffic().wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  const traffic = new Traffic();
  traffic.feed(frame);
  traffic.close();
  const closedAt = ticksToIsoString(frame.arrivalTicks, frame.tsResolution);
  expect(traffic.look().closed).toMatchObject([{ matchId: String(ID), timing: { closedAt } }]);
});

// ---- The lobby's frames. ----

test('a match keeps its whole fight however much the lobby sends, even after a reconnect', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  const arena = traffic.wire(50_001);
  arena.queue();
  // Far more than the lobby's window keeps. The match's own frames must not be pushed out: three
  // of the queue, the start and one turn make the 5 expected. The turn after the reconnect is told
  // of in a warning instead.
  for (let i = 0; i < 40_000; i++) lobby.server(PID_HEART_BEAT_ACK);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  arena.server(PID_BATTLE_NEXT_TURN_NOT);
  arena.expire('rst');
  traffic.wire(50_002).server(PID_BATTLE_NEXT_TURN_NOT);
  lobby.server(PID_BATTLE_END_NOT, endBody(ID));
  traffic.close();
  const { closed, warnings } = traffic.look();
  expect(closed).toMatchObject([{ matchId: String(ID), counts: { matchFrames: 5 } }]);
  expect(closed[0]!.warnings).toContainEqual(expect.stringMatching(/^1 battle frame.* \(a reconnect\)/));
  expect(warnings).toEqual([expect.stringContaining('frames came during this match')]);
});

test('each entry of a rank history has its match id', () => {
  const traffic = new Traffic();
  const lobby = traffic.wire(50_000);
  // The two values lie on either side of a limit: 2^31 - 1 is not reported as a match id, 2^31 is.
  lobby.server(PID_RANK_HISTORY_ACK, historyBody([2_147_483_647n, 2_147_483_648n]));
  // An empty list gives 0 entries and an empty history, not null, which would mean that the packet
  // had no list.
  lobby.server(PID_RANK_HISTORY_ACK, historyBody([]));
  expect(traffic.look().observations).toMatchObject([
    { entriesInAck: 2, historyEntries: [{ matchId: null }, { matchId: '2147483648' }], rating: null },
    { entriesInAck: 0, historyEntries: [] },
  ]);
});

// ---- Holds and warnings. ----

test('51 unknown packet ids on one flow within a minute hold its match', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.queue();
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  arena.server(9999);
  // Moves the first unknown frame just out of the 60 s window, so the 50 from the server below are
  // one short of a burst. The client's 50 belong to the other flow and are not added to them.
  traffic.wait(60, 1n);
  for (let i = 0; i < 50; i++) {
    arena.server(9999);
    arena.client(9998);
  }
  expect(traffic.look().drift).toEqual([]);
  arena.server(9999);
  const flow = 'v4 203.0.113.7:9301>10.0.0.5:50001';
  const hold = `unknown-burst: 51 frames with packet ids unknown to schema live-2026-11-12 on ${flow} within 60 s`;
  expect(traffic.look().drift).toMatchObject([
    {
      kind: 'unknown-burst',
      reasons: [hold],
      details: { flow, count: 51, last_packet_id: 9999 },
      matchKey: 'match-1',
    },
  ]);
  // The burst has been reported, so more of the same adds nothing. The count of 2 below is of
  // different ids, 9999 and 9998, not of frames.
  for (let i = 0; i < 50; i++) arena.server(9999);
  expect(traffic.look().drift).toEqual([]);
  traffic.close();
  expect(traffic.look().closed[0]).toMatchObject({ status: 'held', counts: { unknownPacketIds: 2 } });
});

test('a match is held if its start was lost or does not decode', () => {
  const lost = new Traffic();
  const arena = lost.wire(50_001);
  arena.queue();
  arena.server(PID_BATTLE_NEXT_TURN_NOT);
  lost.close();
  expect(lost.look()).toMatchObject({
    closed: [
      {
        status: 'held',
        decoded: null,
        timing: { battleStartedAt: null },
        holds: [
          "start-not-captured: the battle's PVP_START_BATTLE_NOT (1609) was lost to the capture; its teams and draft are unknown",
        ],
      },
    ],
    drift: [],
  });

  const broken = new Traffic();
  // The start did arrive but cannot be decoded. Unlike the lost start above, this counts as drift.
  const start = broken.wire(50_001).server(PID_PVP_START_BATTLE_NOT, Uint8Array.of(1, 0));
  broken.close();
  const { closed, drift } = broken.look();
  expect(closed[0]!.holds).toEqual([
    'build-failure: No decodable PVP_START_BATTLE_NOT (1609) found in capture',
    `decode-failure: packet 1609 sequence ${start.sequence}: Need 1 bytes at 2/2`,
  ]);
  expect(drift).toMatchObject([{ kind: 'build-failure', details: { frames: 1 }, reasons: closed[0]!.holds }]);
});

test("a match is complete even if the store cannot tell the player's known uids", () => {
  const knownSelfUids = () => {
    throw new Error('database is locked');
  };
  const traffic = new Traffic({ knownSelfUids });
  traffic.wire(50_001).server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  traffic.close();
  const [match] = traffic.look().closed;
  // The decoded record keeps the id as a bigint, whereas the session reports it as text.
  expect(match!.decoded!.match.match_id).toBe(ID);
  expect(match!.warnings).toContain('known self uids unavailable: database is locked');
});

test('more than 20 packets that do not decode are counted in the last hold', () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  // The decoder uses one of the two bytes, and a rest is a failure. Of the 25 failures 20 are
  // listed and the last hold sums up the other 5, while the drift's details keep all 25.
  for (let i = 0; i < 25; i++) arena.server(PID_BATTLE_NEXT_TURN_NOT, Uint8Array.of(0, 1));
  traffic.close();
  const { closed, drift } = traffic.look();
  const holds = closed[0]!.holds.filter((hold) => holdKind(hold) === 'decode-failure');
  expect(holds).toHaveLength(21);
  expect(holds[0]).toBe('decode-failure: packet 608 sequence 2: Packet 608 decoded 1/2 bytes');
  expect(holds[20]).toBe('decode-failure: 5 more decode failure(s)');
  expect(drift[0]).toMatchObject({ kind: 'decode-failure', reasons: holds, details: { length: 25 } });
});

test("a flow's warnings come with its next frame, and those of a flow that has ended go to its match at once", () => {
  const traffic = new Traffic();
  const arena = traffic.wire(50_001);
  arena.server(PID_PVP_START_BATTLE_NOT, startBody(ID));
  const sighting = traffic.sighting(arena.fromServer, 0);
  const gap = {
    kind: 'warning',
    code: 'gap',
    message: 'lost',
    streamOffset: 40,
    missingBytes: 12,
    packetIndex: 0,
  } as const;
  // Waits until the next frame of the same flow, the turn below, takes it along.
  traffic.feed({ ...sighting, ...gap });
  arena.server(PID_BATTLE_NEXT_TURN_NOT);
  const torn = {
    kind: 'warning',
    code: 'truncated',
    message: 'torn',
    offset: 70,
    resync: false,
    skippedBytes: 0,
  } as const;
  // No frame follows on this flow, so the close has to hand the warning to the match.
  traffic.feed({ ...sighting, ...torn });
  traffic.close();
  const { closed, warnings } = traffic.look();
  expect(warnings.slice(0, 2)).toEqual([
    'stream gap on v4 203.0.113.7:9301>10.0.0.5:50001: lost',
    'frame truncated on v4 203.0.113.7:9301>10.0.0.5:50001: torn',
  ]);
  expect(closed[0]!.warnings.slice(0, 2)).toEqual(warnings.slice(0, 2));
  // Of the two warnings, just the gap enters the decoded record, with its 12 bytes and its offset
  // of 40.
  expect(closed[0]!.decoded!.capture.warnings).toEqual([
    "TCP gaps in 203.0.113.7:9301 -> 10.0.0.5:50001: ['12 byte(s) missing at offset 40']",
  ]);
});
