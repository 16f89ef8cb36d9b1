// Whole evenings of the game, from the capture's bytes to the matches and their evidence.
import {
  collectCaptureFrames,
  encodePcapng,
  FeederChain,
  PcapngFeeder,
  PID_BATTLE_END_NOT,
  PID_BATTLE_LOAD_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_PVP_DATA_ACK,
  type ProtocolSchema,
} from '@orvane/capture';
import { type Claimer, dumpsJson, PveTracker, type SessionEvent, type SessionMatch } from '@orvane/engine';
import { expect, test } from 'vitest';
import { protocol } from '../src/main/pipeline/test-pipeline.ts';
import { captureBytes } from '../tools/traffic/capture.ts';
import { type DecodedCapture, decodeCapture } from '../tools/traffic/decode.ts';
import { playEvening } from '../tools/traffic/evening.ts';
import { withUnknown } from '../tools/traffic/faults.ts';
import type { ActivityPlan, Played, PlayedFrame } from '../tools/traffic/types.ts';

const { schemas } = protocol;

const match: ActivityPlan = { kind: 'match' };
const attempt: ActivityPlan = { kind: 'attempt' };
const evening = (...activities: ActivityPlan[]) => playEvening({ activities });

/**
 * A slice is evidence only if it gives the same record again. With `streamsMoved`, offsets may differ, because bytes
 * were cut out of the stream before them.
 */
function expectSameRecord({ matches, slices }: DecodedCapture, streamsMoved = false): void {
  const textOf = ({ decoded }: SessionMatch) => {
    // The store makes the evidence hash of this text.
    const text = dumpsJson({ ...decoded, source: null });
    return streamsMoved ? text.replace(/"stream_offset": \d+/g, '') : text;
  };
  expect(slices).toHaveLength(matches.length);
  slices.forEach((slice, index) => {
    const again = decodeCapture(slice, { writeEvidence: null }).matches;
    expect(again).toHaveLength(1);
    expect(textOf(again[0]!)).toBe(textOf(matches[index]!));
    expect(again[0]!.counts).toEqual(matches[index]!.counts);
  });
}

const course = (events: SessionEvent[]) =>
  events.flatMap((event) => {
    if (event.kind === 'match-opened') return [`opened ${event.state}`];
    if (event.kind === 'match-updated') return [event.reason];
    return event.kind === 'match-closed' ? [`done ${event.closeReason}`] : [];
  });

test('a match gives its record, and its slice gives the same one', () => {
  const played = evening({ kind: 'match' });
  const decoded = decodeCapture(captureBytes(played));
  expect(course(decoded.events)).toEqual([
    'opened queueing',
    'matched',
    'drafting',
    'in-battle',
    'ended',
    'closed',
    'done 1694',
  ]);
  const [match] = decoded.matches;
  const [plan] = played.matches;
  expect(match).toMatchObject({
    matchId: String(plan!.matchId),
    status: 'complete',
    holds: [],
    warnings: [],
    extras: { selfAttribution: 'verify', surrendered: false, battleEndReason: 'Normal' },
    decoded: { match: { match_id: plan!.matchId, winner_team: plan!.winner } },
  });
  expect(decoded.session.stats).toMatchObject({ warnings: 0, drift: 0, orphanEnds: 0 });
  expectSameRecord(decoded);
});

test('two matches in a row keep their frames apart', () => {
  const played = evening({ kind: 'match', endOn: 'arena' }, { kind: 'match', finish: 'surrender' });
  const decoded = decodeCapture(captureBytes(played));
  expect(decoded.matches).toMatchObject([
    { matchId: String(played.matches[0]!.matchId), status: 'complete', extras: { surrendered: false } },
    { matchId: String(played.matches[1]!.matchId), status: 'complete', extras: { surrendered: true } },
  ]);
  expectSameRecord(decoded);
});

test('a fight resumed on a new connection ends the match that began it', () => {
  const decoded = decodeCapture(captureBytes(evening({ kind: 'match', reconnect: true })));
  expect(course(decoded.events).slice(-3)).toEqual(['closed', 'ended', 'done connection-expired']);
  expect(decoded.matches).toMatchObject([{ status: 'complete', holds: [] }]);
  expectSameRecord(decoded);
});

test.each([
  [-36_000, true],
  [700, false],
  [36_000, true],
  [36_000, false],
])('a clock that is set by %i s amid a fight costs nothing of it', (seconds, recordFlowOrder) => {
  const played = playEvening({ seed: 7, activities: [match] });
  const { startedAt, endedAt, winner } = played.matches[0]!;
  // The fight must go on for longer than a closed match is kept.
  expect(endedAt! - startedAt).toBeGreaterThan(180e6);
  const packets = new PcapngFeeder().feed(captureBytes(played));
  for (const packet of packets) {
    if (packet.timestampTicks > startedAt + 30e6) packet.timestampTicks += BigInt(seconds * 1e6);
  }
  const [whole] = decodeCapture(captureBytes(played)).matches;
  const decoded = decodeCapture(encodePcapng(packets), {}, new FeederChain({ tcp: { recordFlowOrder } }));
  expect(decoded.matches).toMatchObject([
    { status: 'complete', decoded: { match: { winner_team: winner } } },
  ]);
  expect(decoded.matches[0]!.decoded!.battle_events).toEqual(whole!.decoded!.battle_events);
  expectSameRecord(decoded, true);
});

test('a match without its start is held, and takes its id from its end', () => {
  const played = evening({ kind: 'match', missed: 'start' });
  const { matches, slices } = decodeCapture(captureBytes(played));
  expect(matches).toMatchObject([
    {
      matchId: String(played.matches[0]!.matchId),
      status: 'held',
      decoded: null,
      evidence: { path: 'slice-1' },
    },
  ]);
  expect(matches[0]!.holds).toEqual([expect.stringMatching(/^start-not-captured: /)]);
  expect(slices).toHaveLength(1);
});

test('an end that no match takes is told of with its frame', () => {
  const played = evening({ kind: 'stray-end' }, { kind: 'match' });
  const { events, matches } = decodeCapture(captureBytes(played));
  const orphans = events.flatMap((event) =>
    event.kind === 'warning' && event.warning.kind === 'orphan-end' ? [event.warning] : [],
  );
  expect(orphans).toMatchObject([
    { matchId: String(played.strayEnds[0]), frame: { packetId: PID_BATTLE_END_NOT } },
  ]);
  expect(matches).toMatchObject([{ status: 'complete', holds: [] }]);
});

test('a side that the client did not name is found by a uid known from before', () => {
  const played = evening({ kind: 'match', verify: false });
  const { sides, selfTeam } = played.matches[0]!;
  const { matches } = decodeCapture(captureBytes(played), {
    knownSelfUids: () => [String(sides[selfTeam].uid)],
  });
  expect(matches).toMatchObject([{ status: 'complete', extras: { selfAttribution: 'known-uid' } }]);
});

// ---- Another game mode on the same connections. ----

/** Has the lobby's server send in one go what it sent over a while: packets then hold frames of both modes. */
function sendAtOnce(played: Played, from: number, to: number): void {
  const isIn = ({ connection, at, from: side }: PlayedFrame) =>
    side === 'server' && played.connections[connection]!.role === 'lobby' && at >= from && at <= to;
  const frames = played.frames.filter(isIn);
  const last = frames.at(-1)!;
  const whole = { ...last, bytes: Buffer.concat(frames.map(({ bytes }) => bytes)) };
  played.frames = played.frames.flatMap((frame) => (frame === last ? [whole] : isIn(frame) ? [] : [frame]));
}

/** A match's slice must hold nothing of the frames that the claimer took, and still give the match. */
function expectNothingClaimed(played: Played, claimerFor: (schema: ProtocolSchema) => Claimer): void {
  const capture = captureBytes(played);
  const claimer = claimerFor(schemas.forCapture(capture));
  const decoded = decodeCapture(capture, { claimer });
  expect(decoded.matches).toMatchObject([
    { status: 'complete', holds: [], extras: { selfAttribution: 'verify' } },
  ]);
  const claimed = decoded.frames.filter((frame) => claimer.claimed(frame));
  expect(claimed.length).toBeGreaterThan(50);
  const slice = Buffer.from(decoded.slices[0]!);
  // A shorter body can be the same in a match and in an attempt.
  const left = claimed.filter(({ body }) => body.length > 40 && slice.includes(body.subarray(0, 40)));
  expect(left.map(({ packetId }) => packetId)).toEqual([]);
  const isMoved = played.attempts[0]!.connection === played.matches[0]!.connection;
  expectSameRecord(decoded, isMoved);
}

test.each<[string, ActivityPlan[], ((played: Played) => void) | null]>([
  ['on the lobby connection', [{ ...match, whileQueued: {} }], null],
  [
    'in packets that it shares with the lobby',
    [{ ...match, whileQueued: {} }],
    (played) => sendAtOnce(played, played.attempts[0]!.startedAt + 5e6, played.attempts[0]!.startedAt + 60e6),
  ],
  [
    'that begins in the packet of the new rating',
    [match, attempt],
    (played) => sendAtOnce(played, played.matches[0]!.endedAt! + 1, played.attempts[0]!.startedAt - 1),
  ],
  ['on the connection of the match', [{ ...attempt, on: 'arena' }, match], null],
])("a boss attempt %s leaves no byte in the match's slice", (_, activities, change) => {
  const played = evening(...activities);
  change?.(played);
  expectNothingClaimed(played, (schema) => new PveTracker({ schema }));
});

test('a boss attempt between two matches, before the lobby shows a rating, tears no hole into the second one', () => {
  const played = evening(match, { ...attempt, on: 'arena' }, match);
  const [first, second] = played.matches;
  played.frames = played.frames.filter(
    ({ packetId, at }) => packetId !== PID_RANK_PVP_DATA_ACK || at < first!.endedAt! || at > second!.queuedAt,
  );
  const capture = captureBytes(played);
  const claimer = new PveTracker({ schema: schemas.forCapture(capture) });
  const { slices } = decodeCapture(capture, { claimer });
  expect(slices.map((slice) => collectCaptureFrames(slice, { strict: false }).warnings)).toEqual([[], []]);
});

test('a packet that ends one match and begins the next leaves to each what is its own', () => {
  const played = evening(match, match);
  const [first, second] = played.matches;
  sendAtOnce(played, first!.endedAt! + 1, second!.queuedAt);
  expectSameRecord(decodeCapture(captureBytes(played)));
});

test('a match has neither its start nor a surrender from a boss fight before it on the same connection', () => {
  const played = evening({ ...attempt, on: 'arena', finish: 'gave-up' }, match);
  const { matches } = decodeCapture(captureBytes(played));
  expect(matches).toMatchObject([{ extras: { giveUpAckSeen: false, surrendered: false } }]);
  const queuedMs = played.matches[0]!.queuedAt / 1000;
  expect(Math.abs(Date.parse(matches[0]!.timing.startedAt!) - queuedMs)).toBeLessThan(1000);
});

test('a slice ends with its last frame, also where the same packet begins a boss fight', () => {
  const played = evening(match, attempt);
  sendAtOnce(played, played.matches[0]!.endedAt! + 1, played.attempts[0]!.startedAt + 5e6);
  const lobbyPort = played.connections[0]!.clientPort;
  expectNothingClaimed(played, () => ({
    observe: () => {},
    claimEnd: () => false,
    claimed: ({ packetId, sport, dport }) =>
      packetId >= PID_BATTLE_LOAD_REQ &&
      packetId < PID_BATTLE_END_NOT &&
      (sport === lobbyPort || dport === lobbyPort),
  }));
});

test('51 unknown packets within a minute hold the match, 50 do not', () => {
  const statusWith = (count: number) => {
    const played = withUnknown(evening(match), count, {
      after: PID_PVP_START_BATTLE_NOT,
      seconds: 59,
    });
    const { matches, session } = decodeCapture(captureBytes(played));
    return [matches[0]!.status, matches[0]!.holds.length, session.stats.drift];
  };
  expect(statusWith(50)).toEqual(['complete', 0, 0]);
  expect(statusWith(51)).toEqual(['held', 1, 1]);
});

test.each(schemas.generations)(
  'a match is read by the protocol of its day: $schema.schema_version',
  (generation) => {
    const { fromMs, schema } = generation;
    const start = fromMs ?? schemas.generations[1]!.fromMs! - 86_400_000;
    const played = playEvening({ start, activities: [{ kind: 'match', finish: 'surrender' }] });
    const { winner, endReason, surrendered } = played.matches[0]!;
    expect(decodeCapture(captureBytes(played)).matches).toMatchObject([
      {
        status: 'complete',
        schemaVersion: schema.schema_version,
        decoded: { match: { winner_team: winner } },
        extras: { battleEndReason: endReason, surrendered },
      },
    ]);
  },
);

// ---- Traffic that no longer fits the protocol it is read with. ----

test('what the schema no longer tells holds the match, in words that name it', () => {
  const capture = captureBytes(evening(match));
  const decodeChanged = (change: (schema: ProtocolSchema) => void) => {
    const schema = structuredClone(schemas.forCapture(capture));
    change(schema);
    const { events, matches } = decodeCapture(capture, { schema });
    const drift = events.flatMap((event) => (event.kind === 'drift' ? [event.drift] : []));
    expect(matches[0]!.status).toBe('held');
    expect(drift.flatMap(({ reasons }) => reasons)).toEqual(matches[0]!.holds);
    return { holds: matches[0]!.holds, drift };
  };
  const enumWith = ({ enums }: ProtocolSchema, name: string) =>
    Object.values(enums).find((members) => Object.values(members).includes(name))!;

  const grown = decodeChanged((schema) => {
    const stats = enumWith(schema, 'NST_RATE_CRITICAL');
    delete stats[92];
    delete stats[91];
  });
  expect(grown.holds).toHaveLength(8);
  expect(grown.holds[0]).toBe(
    'shape-gate: side Ateam unit 0 stat vector of 93 ints, schema stat enum has 91',
  );

  const unnamed = decodeChanged((schema) => {
    const modes = enumWith(schema, 'NBT_PVP_RANK_SINGLE');
    for (const [value, name] of Object.entries(modes))
      if (name === 'NBT_PVP_RANK_SINGLE') delete modes[value];
  });
  expect(unnamed.drift).toMatchObject([{ kind: 'unknown-enum' }]);
  expect(unnamed.holds[0]).toMatch(
    /^unknown-enum: packet 1609 battle type \(f0\.f4\.f2\) carries value \d+, which schema live-2026-11-12 does not name$/,
  );
});
