/*
 * Builds match records from the captured traffic of one simulated evening and compares them with
 * what was played. The first group builds the unchanged match once and checks its parts. The later
 * groups change, remove, add or repeat single frames, and check which changes are refused, which
 * are noted in the record and which make no difference. The helpers return new arrays and leave
 * the shared `frames` as they are, so the tests do not depend on their order.
 */
import {
  collectCaptureFrames,
  type FrameEvent,
  PID_BATTLE_END_NOT,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_DRAFT_BAN_ACK,
  PID_DRAFT_SNAPSHOT,
  PID_PRE_BAN_ACK,
  PID_PRE_BAN_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_HISTORY_ACK,
  PID_RANK_PVP_DATA_ACK,
  PID_VERIFY_REQ,
} from '@orvane/capture';
import { describe, expect, it } from 'vitest';
import { captureBytes } from '../../../../tools/traffic/capture.ts';
import { playEvening } from '../../../../tools/traffic/evening.ts';
import { lz4Frame } from '../../../../tools/traffic/lz4.ts';
import type { PlayedSide } from '../../../../tools/traffic/types.ts';
import { lookups, protocol, refilled, schema } from '../test-frames.ts';
import type { MatchBuildOptions, SideRecord, UnitRecord } from '../types.ts';
import { buildPlacedMatch } from './build-record.ts';

const played = playEvening({ seed: 5 });
const match = played.matches[0]!;
const { frames } = collectCaptureFrames(captureBytes(played));
const arenaPort = played.connections[match.connection]!.clientPort;

/**
 * `options` is spread last, so a test can override each default, such as `endByMatchId`.
 */
const build = (from: FrameEvent[] = frames, options: Partial<MatchBuildOptions> = {}) =>
  buildPlacedMatch(from, schema, { source: 'test', lookups, endByMatchId: true, ...options });
/**
 * Finds the first frame with this id, which must exist: -1 would make `with` and `toSpliced` act
 * on the last frame of the list.
 */
const place = (packetId: number) => frames.findIndex((frame) => frame.packetId === packetId);
const start = frames[place(PID_PVP_START_BATTLE_NOT)]!;
const end = frames[place(PID_BATTLE_END_NOT)]!;
/** The frames with one of them changed. */
const withFrame = (packetId: number, change: Partial<FrameEvent>) =>
  frames.with(place(packetId), { ...frames[place(packetId)]!, ...change });
/**
 * The last frame that the battle server sent to the arena client. A battle end placed right behind
 * its bytes comes after everything else on that connection.
 */
const lastOfArena = frames.findLast((frame) => frame.sport === start.sport && frame.dport === arenaPort)!;

describe('a whole match', () => {
  // The frames are handed over in reverse, so the tests of this group also show that the builder
  // puts them in order itself.
  const { result, selfAttribution } = build(frames.toReversed());

  it('is recorded as it was played, without an issue', () => {
    const other = match.selfTeam === 'Ateam' ? 'Bteam' : 'Ateam';
    expect(selfAttribution).toBe('verify');
    expect(result).toMatchObject({
      format: 'dadadureva-match-v0.3',
      source: 'test',
      opponent_rating_candidate: { value: match.sides[other].rating, verified: false },
      match: {
        match_id: match.matchId,
        battle_type: 'NBT_PVP_RANK_SINGLE',
        map: match.map,
        winner_team: match.winner,
        self_won: match.winner === match.selfTeam,
      },
      lookup: { source: expect.any(String) },
    });
    // `toBe` asks for the same object: `self` and `opponent` are the entries of `sides`, not
    // copies of them.
    expect(result.self).toBe(result.sides[match.selfTeam]);
    expect(result.opponent).toBe(result.sides[other]);
    expect(result.draft_evidence.issues).toEqual([]);
    expect(result.rotation_evidence.issues).toEqual([]);
    // No `tcpStreams` is passed here, so the 4 is counted from the frames. The end came from
    // another server port than the start, hence the separate connection, and it is attributed by
    // its match id.
    expect(result.capture).toMatchObject({
      game_frames: frames.length,
      tcp_streams: 4,
      observed_server_ports: [end.sport, start.sport],
      battle_server_port: start.sport,
      battle_end_server_port: end.sport,
      battle_end_attribution: 'match-id',
      battle_end_transport: 'separate-server-connection',
      warnings: [],
      decode_failures: [],
    });
    // The keys are turned into numbers first, since the ids must ascend by value and not as texts.
    const ids = [...result.capture.packet_counts.keys()].map(Number);
    expect(ids).toEqual(ids.toSorted((a, b) => a - b));
  });

  it.each(['Ateam', 'Bteam'] as const)('names the players and units of %s', (team) => {
    const side = result.sides[team] as SideRecord;
    const expected: PlayedSide = match.sides[team];
    expect(side).toMatchObject({
      team,
      profile: { uid: expected.uid, name: expected.name, guild: expected.guild, region: expected.region },
    });
    expect(side.units).toHaveLength(4);
    // Units are compared by position, so the record must keep the order in which they were played.
    // The first one is the leader.
    side.units.forEach((record, index) => {
      const { battleUnitId, build: built, templateId } = expected.units[index]!;
      const unit = record as UnitRecord;
      expect(unit).toMatchObject({
        template_id: templateId,
        battle_unit_id: battleUnitId,
        name: expect.any(String),
        progression: {
          limit_break: built.limitBreak,
          stellar_sigil_stage: built.sigil,
          affection_level: built.favor,
        },
        skill_levels: built.skillLevels,
        battle_flags: { is_leader: index === 0 },
        team_side: { name: team },
        equipment: built.gear.map((piece) => ({
          uid: piece.uid,
          template_id: piece.templateId,
          main_stat: { stat_id: piece.main.statId, value_raw: piece.main.raw },
          substats: piece.subs.map(({ statId, raw }) => ({ stat_id: statId, value_raw: raw })),
          slot: expect.any(String),
          set: { id: expect.any(Number) },
        })),
      });
      // `toMatchObject` lets extra members pass. These two must equal the played values
      // completely, and a missing vector fails too.
      expect(unit.stellar_archive_journey_stats?.raw).toEqual(built.journey);
      expect(unit.derived_stat_vector?.raw).toEqual(built.account);
    });
  });

  it('keeps the draft, the rotation list and the ratings', () => {
    const { draft_evidence: draft, rotation_evidence: rotation } = result;
    const roster = (team: 'Ateam' | 'Bteam') => match.sides[team].roster.map((id) => ({ f0: id }));
    expect(draft.final_snapshot).toMatchObject({
      phase: 'Ready',
      participants: [
        { team: 'Ateam', f2: [match.sides.Ateam.preBan], f3: roster('Ateam') },
        { team: 'Bteam', f2: [match.sides.Bteam.preBan], f3: roster('Bteam') },
      ],
    });
    // Each snapshot in the capture is kept, not just the final one. Only above the limit tested
    // further down are some left out.
    expect(draft.snapshots).toHaveLength(
      frames.filter((frame) => frame.packetId === PID_DRAFT_SNAPSHOT).length,
    );
    // Only the collecting player's own request is in the capture, so there is one entry although
    // both sides banned a unit.
    expect(draft.pre_ban_requests).toMatchObject([{ values: [match.sides[match.selfTeam].preBan] }]);
    expect(draft.acknowledgments.map(({ packet_id, result: answer }) => [packet_id, answer])).toEqual([
      [PID_PRE_BAN_ACK, 'NEC_OK'],
      [PID_DRAFT_BAN_ACK, 'NEC_OK'],
    ]);
    // The record lists the rotation in ascending order of `game_id`, whatever the order in which
    // it was played, so the expected entries are sorted too.
    const entries = match.rotation
      .map(({ templateId, level }) => ({ game_id: templateId, level }))
      .sort((a, b) => a.game_id - b.game_id);
    expect(rotation.observations).toMatchObject([
      { temporal_relation: 'before-battle', entries },
      { temporal_relation: 'after-battle-start', entries },
    ]);
    expect(result.ranked_rating).toMatchObject({
      observations: [{ rating: match.ratingBefore }, { rating: match.ratingAfter }],
      data_ack_count: 2,
    });
    expect(result.rank_history).toEqual({ history_ack_seen: true, entries_in_ack: 3 });
  });

  it('lists the events of the turn packets in their order', () => {
    const ids = result.battle_events.map((event) => event.event_id as bigint);
    expect(ids.length).toBeGreaterThan(10);
    // The ids are bigints. A comparator that subtracts them would return a bigint, which
    // `toSorted` cannot turn into a number, so it compares them instead.
    expect(ids).toEqual(ids.toSorted((a, b) => (a < b ? -1 : 1)));
    // The counts by type must add up to the number of events: none is left out, and none is
    // counted twice.
    const total = [...result.battle_event_counts.values()].reduce((sum, count) => sum + count, 0);
    expect(total).toBe(ids.length);
    expect(result.battle_event_counts.get('DoSkill')).toBeGreaterThan(0);
  });
});

describe('frames that do not make one match', () => {
  const elsewhere = { dst: '192.168.1.99' };
  const early = { arrivalTicks: start.arrivalTicks - 1n };
  // The values of a battle end that timed out: key 1 holds the match id, and key 22 the way it
  // ended. An id of 0n counts as none, so such an end must be matched by address and time.
  const endState = (matchId: bigint) => ['NEC_OK', { 1: matchId, 22: 'Timeout' }];

  // Each row has the message, the frames and, if needed, the options. An end that names this match
  // passes despite an odd address or time, so those rows either turn `endByMatchId` off or set the
  // id to 0n. A wrong id or another capture interface is refused even with the default options.
  it.each<[string, FrameEvent[], Partial<MatchBuildOptions>?]>([
    [
      'Capture must contain exactly one battle start; raw capture retained',
      frames.toSpliced(place(PID_PVP_START_BATTLE_NOT), 1),
    ],
    ['Capture must contain exactly one battle start; raw capture retained', [...frames, start]],
    ['Multiple battle endings; recapture one match at a time', [...frames, end]],
    [
      'Battle packets precede the captured start',
      withFrame(PID_BATTLE_NEXT_TURN_NOT, {
        packetIndexes: [start.packetIndexes[0]! - 1],
        offset: start.offset - 1,
      }),
    ],
    [
      'Battle packets precede the captured start',
      withFrame(PID_BATTLE_END_NOT, early),
      { endByMatchId: false },
    ],
    [
      'Battle packets precede the captured start',
      withFrame(PID_BATTLE_END_NOT, {
        ...refilled(end, PID_BATTLE_END_NOT, endState(0n)),
        ...early,
      }),
    ],
    ['Battle turn packets span different connections', withFrame(PID_BATTLE_NEXT_TURN_NOT, { sport: 9399 })],
    [
      'Battle end is not addressed to the collecting client',
      withFrame(PID_BATTLE_END_NOT, elsewhere),
      { endByMatchId: false },
    ],
    [
      'Battle end is not addressed to the collecting client',
      withFrame(PID_BATTLE_END_NOT, {
        ...refilled(end, PID_BATTLE_END_NOT, endState(0n)),
        ...elsewhere,
      }),
    ],
    [
      'Battle end cannot be ordered across capture interfaces',
      withFrame(PID_BATTLE_END_NOT, { interfaceId: 1 }),
    ],
    [
      'Battle end belongs to a different match; capture one match at a time',
      withFrame(PID_BATTLE_END_NOT, refilled(end, PID_BATTLE_END_NOT, endState(5n))),
    ],
    [
      'No decodable PVP_START_BATTLE_NOT (1609) found in capture',
      withFrame(PID_PVP_START_BATTLE_NOT, { compressed: false, body: new Uint8Array(9) }),
    ],
    [
      'PVP_START_BATTLE_NOT did not contain populated battle state',
      withFrame(PID_PVP_START_BATTLE_NOT, refilled(start, PID_PVP_START_BATTLE_NOT, [null])),
    ],
  ])('are refused: %s (%#)', (message, from, options) => {
    // Both the name and the exact message are checked, as several rows fail with the same class of
    // error for different reasons.
    expect(() => build(from, options)).toThrow(expect.objectContaining({ name: 'DecodeError', message }));
  });

  // The counterpart of the rows above: the same two changes do no harm while the end still carries
  // its match id and `endByMatchId` is on.
  it.each([elsewhere, early])('pass when the end names this match (%#)', (odd) => {
    expect(build(withFrame(PID_BATTLE_END_NOT, odd)).result.match.winner_team).toBe(match.winner);
  });
});

describe('the end', () => {
  it('names no winner after a timeout, and needs no match id if it was sent to the same client address', () => {
    // Key 1 is left out, so there is no match id to go by, and the attribution falls back to
    // transport and time.
    const timeout = refilled(end, PID_BATTLE_END_NOT, ['NEC_OK', { 22: 'Timeout' }]);
    const { match: outcome, capture } = build(withFrame(PID_BATTLE_END_NOT, timeout)).result;
    // `self_won` is null, not false: without a winner, the match was not lost either.
    expect(outcome).toMatchObject({ winner_team: null, self_won: null });
    expect(capture.battle_end_attribution).toBe('transport-and-time');
  });

  it('may come on the battle connection, or not at all', () => {
    // Taking over the start's address and ports moves the end to the battle connection. Its offset
    // follows directly on the last frame there: with offset 500 and length 40, it would be 540.
    const { src, sport, dport } = start;
    const onBattle = withFrame(PID_BATTLE_END_NOT, {
      src,
      sport,
      dport,
      offset: lastOfArena.offset + lastOfArena.frameLen,
    });
    expect(build(onBattle).result.capture.battle_end_transport).toBe('battle-connection');
    // A capture without an end still gives a record. Only the members about the end are null.
    expect(build(frames.toSpliced(place(PID_BATTLE_END_NOT), 1)).result.capture).toMatchObject({
      battle_end_server_port: null,
      battle_end_attribution: null,
      battle_end_transport: null,
    });
  });
});

describe('the collecting player', () => {
  const verify = frames[place(PID_VERIFY_REQ)]!;
  const unverified = frames.toSpliced(place(PID_VERIFY_REQ), 1);

  it('is found by a known uid only if there is no verify request', () => {
    let asked = 0;
    const known = {
      *[Symbol.iterator]() {
        // Runs when the first uid is asked for, so `asked` counts how often the builder went
        // through the known uids.
        asked += 1;
        yield String(match.sides.Bteam.uid);
      },
    };
    const { result, selfAttribution } = build(unverified, { knownSelfUids: known });
    // Without a verify request the known uids are read once, and the side with the matching uid
    // becomes `self`.
    expect([result.self, selfAttribution, asked]).toEqual([result.sides.Bteam, 'known-uid', 1]);
    // The uid 77 belongs to neither side. The verify request still takes precedence: the known
    // uids are not tried after it, so `asked` stays 1 and no side is `self`.
    const stranger = withFrame(PID_VERIFY_REQ, refilled(verify, PID_VERIFY_REQ, [77n, 'key']));
    const unplaced = build(stranger, { knownSelfUids: known });
    expect(unplaced).toMatchObject({ selfAttribution: null, result: { self: null, opponent: null } });
    expect(unplaced.result).toMatchObject({ opponent_rating_candidate: null, match: { self_won: null } });
    expect(asked).toBe(1);
  });

  it('keeps the first of two identities', () => {
    // The larger offset puts the second request behind the first in the same stream. It is listed
    // as a failure and does not replace the identity found before. The copy keeps the sequence
    // number, so the failure shows that of `verify`.
    const second = refilled({ ...verify, offset: verify.offset + 10_000_000 }, PID_VERIFY_REQ, [77n, 'key']);
    const { result } = build([...frames, second]);
    expect(result.self).toBe(result.sides[match.selfTeam]);
    expect(result.capture.decode_failures).toEqual([
      {
        packet_id: PID_VERIFY_REQ,
        sequence: verify.sequence,
        error: 'Multiple collecting identities in capture',
      },
    ]);
  });
});

describe('limits and failures of single packets', () => {
  // The copies arrive one tick apart, starting 1000 ticks before the original: 257 of them take
  // the places from -1000 to -744. Up to 1000 copies thus stay ahead of it.
  const repeated = (packetId: number, count: number) => {
    const frame = frames[place(packetId)]!;
    return Array.from({ length: count }, (_, index) => ({
      ...frame,
      arrivalTicks: frame.arrivalTicks + BigInt(index) - 1000n,
    }));
  };

  it('add an issue for each kind of draft packet that comes too often', () => {
    const { draft_evidence: draft } = build([
      ...frames,
      ...repeated(PID_DRAFT_SNAPSHOT, 257),
      ...repeated(PID_PRE_BAN_REQ, 16),
    ]).result;
    // With the captured frames there are more than 256 snapshots and 17 requests, one above the
    // limit of 16. The surplus is dropped, and each kind of packet adds an issue of its own.
    expect(draft.snapshots).toHaveLength(256);
    expect(draft.pre_ban_requests).toHaveLength(16);
    expect(draft.issues).toContain('Packet 1629: draft evidence incomplete or unsupported');
    expect(draft.issues).toContain('Packet 1628: draft evidence incomplete or unsupported');
  });

  it('cause no issue if the player opened the ranked page again and again', () => {
    const { rotation_evidence: rotation, ranked_rating } = build([
      ...frames,
      ...repeated(PID_RANK_PVP_DATA_ACK, 16),
    ]).result;
    // Sixteen copies and the two captured packets make 18. The rotation list stops at 16 without
    // an issue, while all 18 ratings are kept.
    expect(rotation.observations).toHaveLength(16);
    expect(rotation.issues).toEqual([]);
    expect(ranked_rating.observations).toHaveLength(18);
  });

  it('list what did not decode, and go on', () => {
    // Two bytes are too short for this packet. Only the first of the two is damaged, so the rating
    // of the other must still be recorded.
    const broken = withFrame(PID_RANK_PVP_DATA_ACK, { body: new Uint8Array(2), compressed: false });
    const { capture, ranked_rating } = build(broken).result;
    expect(capture.decode_failures).toMatchObject([
      { packet_id: PID_RANK_PVP_DATA_ACK, error: expect.any(String) },
    ]);
    expect(ranked_rating.observations).toHaveLength(1);
  });

  it('stop the reading of packets that unpack to more than any match, and are listed up to a limit', () => {
    const entries = Array.from({ length: 60_000 }, (_, index) => [5n, BigInt(index)]);
    // The entries differ only in their counter, so they compress well: a short frame unpacks to a
    // long packet, and it is the unpacked length that reaches the limit.
    const long = lz4Frame(protocol.encode(PID_RANK_HISTORY_ACK, ['NEC_OK', entries]));
    const rating = frames[place(PID_RANK_PVP_DATA_ACK)]!;
    // Each copy gets its own arrival time and offset, so that it counts as a further packet of the
    // stream and not as a repeat.
    const flood = Array.from({ length: 1100 }, (_, index) => ({
      ...rating,
      packetId: PID_RANK_HISTORY_ACK,
      compressed: true,
      body: long,
      arrivalTicks: end.arrivalTicks + BigInt(index),
      offset: rating.offset + 10_000_000 + index,
    }));
    const { capture, rank_history } = build([...frames, ...flood]).result;
    expect(rank_history.entries_in_ack).toBe(60_000);
    // Of the 1100 packets at least 1000 fail, but the list stops at 1000. The count of 60,000
    // entries shows that some were read before the limit, as the captured packet holds only 3.
    expect(capture.decode_failures).toHaveLength(1000);
    expect(capture.decode_failures.at(-1)!.error).toBe('The packets before it are longer than any match');
  });

  it('leave units unnamed when the lookups cannot be read', () => {
    const { result } = build(frames, {
      warnings: ['TCP gaps'],
      tcpStreams: 9,
      lookups: {
        // Throws as soon as the units are looked up. The builder must catch this, put the message
        // into `lookup.warning` and still return the whole record.
        get units(): never {
          throw new Error('no lookups');
        },
        equipment: {},
      },
    });
    expect(result).toMatchObject({ format: 'dadadureva-match-v0.3', lookup: { warning: 'no lookups' } });
    expect(result.capture).toMatchObject({ warnings: ['TCP gaps'], tcp_streams: 9 });
    // The member `name` is left out altogether, rather than set to null.
    expect((result.sides.Ateam as SideRecord).units[0]).not.toHaveProperty('name');
  });
});
