// Builds the record document of one match from its frames.
import { errorMessage } from '@orvane/base';
import {
  at,
  type Decoded,
  type DecodedObject,
  DecodeError,
  enumName,
  type FrameEvent,
  findEnumName,
  isServerPort,
  type NonFiniteCounter,
  orderedValues,
  PID_ARENA_MATCH_NOT,
  PID_BATTLE_END_NOT,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_DRAFT_BAN_ACK,
  PID_DRAFT_BAN_REQ,
  PID_DRAFT_SNAPSHOT,
  PID_PRE_BAN_ACK,
  PID_PRE_BAN_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_HISTORY_ACK,
  PID_RANK_PVP_DATA_ACK,
  PID_VERIFY_REQ,
  type ProtocolSchema,
  pyEq,
  pyIndex,
  pyIsInt,
  pyOrEmptyList,
  pyStr,
  streamKey,
} from '@orvane/capture';
import { addIssue, firstList, valueAt } from '../decoded-values.ts';
import { Unpacker } from '../fight-limits.ts';
import type {
  DecodedMatch,
  MatchBuildOptions,
  PlacedMatch,
  RawRecord,
  SelfAttribution,
  SideRecord,
  TeamName,
} from '../types.ts';
import { BattleEvents } from './battle-events.ts';
import { enrichMatch, LOOKUP_SOURCE, MATCH_FORMAT } from './lookups.ts';
import {
  battleEndMatchId,
  decodeKnownBody,
  draftSnapshot,
  frameKey,
  knownSelfSide,
  nonFiniteWarning,
  normalizeRankPvpDataAck,
  normalizeSide,
  observedRelation,
  rotationList,
  sideField,
  sideUid,
  streamOrder,
} from './readers.ts';

/**
 * Read at two points: it is spread into `ALLOWLIST`, so it must be declared before that set, and
 * it sends a packet in `readPackets` down the draft path, where a failure becomes a draft issue
 * instead of a decode failure.
 */
const DRAFT_IDS: ReadonlySet<number> = new Set([
  PID_DRAFT_SNAPSHOT,
  PID_PRE_BAN_REQ,
  PID_PRE_BAN_ACK,
  PID_DRAFT_BAN_REQ,
  PID_DRAFT_BAN_ACK,
]);

/** The packets a match record is made of; no other is decoded. */
const ALLOWLIST: ReadonlySet<number> = new Set([
  PID_VERIFY_REQ,
  // Read only to see whether it still decodes: if it does not, the game may have changed.
  PID_ARENA_MATCH_NOT,
  PID_PVP_START_BATTLE_NOT,
  PID_BATTLE_NEXT_TURN_NOT,
  PID_BATTLE_END_NOT,
  PID_RANK_PVP_DATA_ACK,
  PID_RANK_HISTORY_ACK,
  ...DRAFT_IDS,
]);

/** The first of these names that a battle's end contains tells who won. After 'Timeout', nobody has. */
const WINNERS: ReadonlyMap<string, TeamName | null> = new Map([
  ['AteamWin', 'Ateam'],
  ['BteamWin', 'Bteam'],
  ['Timeout', null],
]);
/**
 * Taken from the keys of `WINNERS`, so the names searched for and the names the map can resolve
 * stay the same when an entry is added.
 */
const WINNER_NAMES: ReadonlySet<string> = new Set(WINNERS.keys());

/**
 * The limit is tested before adding, so 256 snapshots are kept and the 257th is refused, which
 * shows up as a draft issue.
 */
const MAX_SNAPSHOTS = 256;
/**
 * Holds for pre-ban and draft-ban requests separately, so a record can carry up to 32 requests in
 * total.
 */
const MAX_REQUESTS = 16;
/**
 * Both kinds of acknowledgment share one list and therefore this one limit.
 */
const MAX_ACKNOWLEDGMENTS = 32;
const MAX_ROTATIONS = 16;
/**
 * Failures past this number are dropped while reading goes on, so a list of exactly 1000 may stand
 * for more.
 */
const MAX_FAILURES = 1000;

/**
 * Thrown at once for a packet on the battle connection; for an end on another connection it is
 * first held as a doubt that a matching id can settle.
 */
const BEFORE_START = 'Battle packets precede the captured start';
const SENT_ELSEWHERE = 'Battle end is not addressed to the collecting client';

/** Where the battle begins and ends among the frames of a match. */
interface BattlePlace {
  /**
   * Later steps compare frames with this one by identity, so it must be the very object from the
   * ordered list, not a copy.
   */
  start: FrameEvent;
  /** The `frameKey` of the server's frames on the battle connection, and that of the client's frames. */
  serverKey: string;
  clientKey: string;
  /**
   * Null if the match has no end among its frames. That is allowed: the record is still built,
   * with no winner and with null for the facts about the end.
   */
  end: FrameEvent | null;
  /**
   * Why the end may belong to another match. It is then taken only if it names the match id of the start. Null if there
   * is no doubt.
   */
  endDoubt: string | null;
}

/** What was found in the packets of a match so far. */
interface Findings {
  selfUid: Decoded;
  /**
   * Stays null if the start fails to decode. It doubles as the switch that stops the server's
   * draft packets from counting.
   */
  start: Decoded;
  end: Decoded;
  events: BattleEvents;
  ratings: DecodedMatch['ranked_rating']['observations'];
  /**
   * Null means no history list was read, whereas 0 means a list without entries.
   */
  historyEntries: number | null;
  draft: DecodedMatch['draft_evidence'];
  rotation: DecodedMatch['rotation_evidence'];
  failures: DecodedMatch['capture']['decode_failures'];
  /**
   * One counter is handed to the decoding of turns and of the other packets alike, so the warning
   * in `buildPlacedMatch` gives a single total.
   */
  counter: NonFiniteCounter;
  /** Adds up the length of all packets but the turns, which `events` adds up itself. */
  unpacker: Unpacker;
}

type Side = SideRecord | RawRecord;

/**
 * The three fields are either all null or all set: without a known player there is no opponent
 * either.
 */
interface Placement {
  self: Side | null;
  opponent: Side | null;
  attribution: SelfAttribution | null;
}

/**
 * Locates the battle first, because reading the packets depends on its connection keys, then reads
 * the packets, and only then combines facts that need several of them. A single undecodable packet
 * is noted in the record; an unclear battle, an unreadable start or an end of another match throws
 * a `DecodeError`.
 */
export function buildPlacedMatch(
  frames: readonly FrameEvent[],
  schema: ProtocolSchema,
  options: MatchBuildOptions,
): PlacedMatch {
  // A key stands for one direction of a connection. Frames are put in order within each group and
  // the groups are then laid end to end, so a position in `ordered` says nothing about time
  // between two connections or between the two directions of one.
  const groups = Map.groupBy(frames, frameKey);
  const ordered = [...groups.values()].flatMap(streamOrder);
  const battle = locateBattle(ordered, options.endByMatchId ?? false);
  const found = readPackets(ordered, battle, schema);

  const events = found.events.finish();
  // Copied, so that adding a warning does not change the caller's list.
  const warnings = [...(options.warnings ?? [])];
  if (found.counter.nonFiniteFloats > 0) warnings.push(nonFiniteWarning(found.counter.nonFiniteFloats));
  // `locateBattle` has already made sure that a start frame exists, so null here means that its
  // body could not be decoded.
  if (found.start === null) {
    throw new DecodeError('No decodable PVP_START_BATTLE_NOT (1609) found in capture');
  }
  const matchState = orderedValues(valueAt(found.start, schema, [0]), schema);
  // The start packet carries its own copy of the draft in field 3. It is kept apart from the
  // snapshots sent earlier, and a failure here costs just this copy, not the record.
  found.draft.final_snapshot = finalSnapshot(at(matchState, 3), found.draft.issues, schema);
  const battleState = orderedValues(at(matchState, 4), schema);
  // The two sides sit at positions 5 and 6, so at least 7 values are needed before they can be
  // read.
  if (battleState.length < 7) {
    throw new DecodeError('PVP_START_BATTLE_NOT did not contain populated battle state');
  }
  const sides = {
    Ateam: normalizeSide(at(battleState, 5), schema),
    Bteam: normalizeSide(at(battleState, 6), schema),
  };
  const { self, opponent, attribution } = placePlayer(sides, found.selfUid, options.knownSelfUids ?? null);
  const rating = opponentRating(at(matchState, 6), sideUid(opponent), schema);
  // A battle without an end, an end without a known name and a 'Timeout' all give null, so a null
  // winner alone does not tell these cases apart.
  const winner = WINNERS.get(findEnumName(found.end, WINNER_NAMES) ?? '') ?? null;
  const matchId = at(battleState, 0);
  // Throws before anything is assembled if the end cannot be tied to this match, so no record is
  // made with another match's result.
  const endMatchId = checkedEndMatchId(found.end, matchId, battle.endDoubt, schema);

  // `self_won` is null rather than false when the player's side or the winner is unknown. The
  // packet counts and ports cover the frames as passed in, including packets that are not on the
  // allowlist.
  const result: DecodedMatch = {
    format: MATCH_FORMAT,
    source: options.source,
    opponent_rating_candidate:
      rating === null ? null : { value: rating, source: '1609.match_state.field6.uid_pair', verified: false },
    draft_evidence: found.draft,
    rotation_evidence: found.rotation,
    match: {
      match_id: matchId,
      battle_type: enumName(at(battleState, 2)),
      map: at(battleState, 4),
      winner_team: winner,
      self_won: self === null || winner === null ? null : sideField(self, 'team') === winner,
    },
    self,
    opponent,
    sides,
    battle_events: events,
    battle_event_counts: countBy(events, (event) => pyStr(event.type || event.type_id)),
    ranked_rating: {
      before: null,
      after: null,
      change: null,
      observations: found.ratings,
      data_ack_count: ordered.filter((frame) => frame.packetId === PID_RANK_PVP_DATA_ACK).length,
    },
    rank_history: {
      history_ack_seen: ordered.some((frame) => frame.packetId === PID_RANK_HISTORY_ACK),
      entries_in_ack: found.historyEntries,
    },
    capture: {
      game_frames: frames.length,
      packet_counts: packetCounts(frames),
      tcp_streams: options.tcpStreams ?? groups.size,
      observed_server_ports: serverPorts(frames),
      battle_server_port: battle.start.sport,
      battle_end_server_port: battle.end?.sport ?? null,
      battle_end_attribution: battle.end && (endMatchId === null ? 'transport-and-time' : 'match-id'),
      battle_end_transport:
        battle.end &&
        (frameKey(battle.end) === battle.serverKey ? 'battle-connection' : 'separate-server-connection'),
      warnings,
      decode_failures: found.failures,
    },
    notes: {
      gear_stat_values:
        'value_raw is preserved exactly. Confirmed percentage-type gear stats also include display value = value_raw * 0.01.',
      unit_raw_ints: 'f2-f6 are preserved until their exact UI semantics are mapped.',
      privacy: 'ARENA_VERIFY connection/session key is intentionally not written to JSON.',
    },
    lookup: { source: LOOKUP_SOURCE },
  };
  // The lookups add to a record that is already complete, so their failure is reduced to a warning
  // in `lookup`. Whatever was written to `result` before the error is not rolled back.
  try {
    enrichMatch(result, options.lookups);
  } catch (error) {
    result.lookup = { warning: errorMessage(error) };
  }
  return { result, selfAttribution: attribution };
}

// ---- The battle among the frames. ----

function locateBattle(frames: readonly FrameEvent[], endByMatchId: boolean): BattlePlace {
  // Two starts would mix two matches in one record, and without a start there is no connection to
  // measure the other packets against, so exactly one is required.
  const [start, ...otherStarts] = frames.filter((frame) => frame.packetId === PID_PVP_START_BATTLE_NOT);
  if (start === undefined || otherStarts.length > 0) {
    throw new DecodeError('Capture must contain exactly one battle start; raw capture retained');
  }
  // Unlike the start, the end may be absent; only a second one is refused.
  const [end = null, ...otherEnds] = frames.filter((frame) => frame.packetId === PID_BATTLE_END_NOT);
  if (otherEnds.length > 0) {
    throw new DecodeError('Multiple battle endings; recapture one match at a time');
  }
  const serverKey = frameKey(start);
  // Has a meaning only for frames on the start's own connection, where list order is stream order.
  // Frames of other connections may stand before the start in the list although they came later.
  let hasStarted = false;
  let endDoubt: string | null = null;
  for (const frame of frames) {
    hasStarted ||= frame === start;
    const isEnd = frame.packetId === PID_BATTLE_END_NOT;
    if (!isEnd && frame.packetId !== PID_BATTLE_NEXT_TURN_NOT) continue;
    // On the battle connection the position alone decides: a turn or an end before the start
    // belongs to an earlier battle. Nothing further needs checking, so no doubt can arise here.
    if (frameKey(frame) === serverKey) {
      if (!hasStarted) throw new DecodeError(BEFORE_START);
      continue;
    }
    if (!isEnd) throw new DecodeError('Battle turn packets span different connections');
    // The check below compares arrival ticks, which is done only between frames of the same
    // interface.
    if (frame.interfaceId !== start.interfaceId) {
      throw new DecodeError('Battle end cannot be ordered across capture interfaces');
    }
    // The computer's clock was set back during the battle, or the end belongs to an earlier one.
    if (frame.arrivalTicks < start.arrivalTicks) endDoubt = BEFORE_START;
    // If both doubts apply, this one replaces the earlier and is the message that gets reported.
    // The handling is the same for either.
    if (frame.dst !== start.dst) endDoubt = SENT_ELSEWHERE;
    // Without `endByMatchId` a doubt ends the build here. With it, the doubt travels on to
    // `checkedEndMatchId`, because the ids are not decoded yet.
    if (endDoubt !== null && !endByMatchId) throw new DecodeError(endDoubt);
  }
  // The client's frames run the other way, so source and destination of the start are swapped.
  const clientKey = streamKey(start.dst, start.src, start.dport, start.sport);
  return { start, serverKey, clientKey, end, endDoubt };
}

// ---- Reading the packets in order. ----

function readPackets(frames: readonly FrameEvent[], battle: BattlePlace, schema: ProtocolSchema): Findings {
  const found: Findings = {
    selfUid: null,
    start: null,
    end: null,
    events: new BattleEvents(schema),
    ratings: [],
    historyEntries: null,
    draft: {
      verified: false,
      snapshots: [],
      final_snapshot: null,
      pre_ban_requests: [],
      draft_ban_requests: [],
      acknowledgments: [],
      issues: [],
    },
    rotation: { verified: false, scope: 'observed-list-only', observations: [], issues: [] },
    failures: [],
    counter: { nonFiniteFloats: 0 },
    unpacker: new Unpacker(),
  };
  for (const frame of frames) {
    if (!ALLOWLIST.has(frame.packetId)) continue;
    if (DRAFT_IDS.has(frame.packetId)) {
      // A draft packet of another connection, or a server's one after the start, is passed over
      // silently and leaves no issue.
      if (!belongsToDraft(frame, battle, found)) continue;
      try {
        readDraftPacket(frame, battle, found, schema);
      } catch {
        addIssue(found.draft.issues, `Packet ${frame.packetId}: draft evidence incomplete or unsupported`);
      }
      continue;
    }
    try {
      readPacket(frame, battle, found, schema);
    } catch (error) {
      // Goes on instead of stopping, since the start or the end may still follow.
      if (found.failures.length >= MAX_FAILURES) continue;
      found.failures.push({
        packet_id: frame.packetId,
        sequence: frame.sequence,
        error: errorMessage(error),
      });
    }
  }
  return found;
}

/**
 * Decodes a packet. Crafted packets can unpack to a thousand times their length. So once the packets are longer than
 * any match, only the battle's start and end are still decoded.
 */
function decodeWithinLimit(
  frame: FrameEvent,
  battle: BattlePlace,
  found: Findings,
  schema: ProtocolSchema,
): DecodedObject | null {
  // The error is caught in `readPackets` like any other, so a refused packet becomes an issue or a
  // failure and the loop continues.
  if (found.unpacker.isTooLong && frame !== battle.start && frame !== battle.end)
    throw new DecodeError('The packets before it are longer than any match');
  return decodeKnownBody(frame.packetId, found.unpacker.bodyOf(frame), schema, found.counter);
}

/** The client's requests always count. The server's draft packets count only until the battle's start was read. */
function belongsToDraft(frame: FrameEvent, battle: BattlePlace, { start }: Findings): boolean {
  const key = frameKey(frame);
  const isRequest = frame.packetId === PID_PRE_BAN_REQ || frame.packetId === PID_DRAFT_BAN_REQ;
  // The client's stream may be laid out before or after the server's, so whether the start was
  // read says nothing about when a request was sent. Server packets share the start's stream,
  // where that test is exact.
  return isRequest ? key === battle.clientKey : key === battle.serverKey && start === null;
}

function readDraftPacket(
  frame: FrameEvent,
  battle: BattlePlace,
  found: Findings,
  schema: ProtocolSchema,
): void {
  const { draft } = found;
  const packet = decodeWithinLimit(frame, battle, found, schema);
  const values = orderedValues(packet, schema);
  const head = { sequence: frame.sequence, stream_offset: frame.offset };
  // Called before the entry is built. As the remaining checks also run before `push`, an entry is
  // added whole or not at all.
  const refuseAt = (held: unknown[], limit: number, what: string) => {
    if (held.length >= limit) throw new DecodeError(`Draft ${what} limit reached`);
  };
  if (frame.packetId === PID_DRAFT_SNAPSHOT) {
    refuseAt(draft.snapshots, MAX_SNAPSHOTS, 'snapshot');
    const snapshot = draftSnapshot(pyIndex(values, 0), schema);
    draft.snapshots.push({ ...head, direction: 'server', snapshot });
  } else if (frame.packetId === PID_PRE_BAN_REQ) {
    refuseAt(draft.pre_ban_requests, MAX_REQUESTS, 'request');
    const requested = requestValues(pyIndex(values, 0));
    draft.pre_ban_requests.push({ ...head, direction: 'client', values: requested });
  } else if (frame.packetId === PID_DRAFT_BAN_REQ) {
    refuseAt(draft.draft_ban_requests, MAX_REQUESTS, 'request');
    // The single value is wrapped in a list to get the same checks as a pre-ban request. A list of
    // one comes back as a list of one, which is why the `!` holds.
    const [requested] = requestValues([pyIndex(values, 0)]);
    draft.draft_ban_requests.push({ ...head, direction: 'client', value: requested! });
  } else {
    // Of the five draft ids only the two acknowledgments are left here; `packet_id` tells them
    // apart in the shared list.
    refuseAt(draft.acknowledgments, MAX_ACKNOWLEDGMENTS, 'acknowledgment');
    draft.acknowledgments.push({
      ...head,
      direction: 'server',
      packet_id: frame.packetId,
      result: enumName(pyIndex(values, 0)),
    });
  }
}

/**
 * Accepts up to 10 integers from 0 to 2147483647. One bad value refuses the whole list: [101, 5]
 * passes, [101, -1] throws. An empty list passes too. Within this range, converting a bigint to a
 * number loses nothing.
 */
function requestValues(values: Decoded): number[] {
  const valid = (value: Decoded) => pyIsInt(value) && value >= 0 && value < 2147483648;
  if (!Array.isArray(values) || values.length > 10 || !values.every(valid)) {
    throw new DecodeError('Unrecognized draft request values');
  }
  return values.map(Number);
}

function readPacket(frame: FrameEvent, battle: BattlePlace, found: Findings, schema: ProtocolSchema): void {
  // Turns bypass `decodeWithinLimit`, because `events` decodes them and keeps its own count of
  // their length.
  if (frame.packetId === PID_BATTLE_NEXT_TURN_NOT) {
    found.events.read(frame, found.counter);
    return;
  }
  const packet = decodeWithinLimit(frame, battle, found, schema);
  if (packet === null) return;
  switch (frame.packetId) {
    case PID_VERIFY_REQ: {
      if (frameKey(frame) !== battle.clientKey) break;
      const uid = valueAt(packet, schema, [0]);
      // The same uid may be sent repeatedly. A different one throws, which is recorded as a
      // failure while the first uid stays in force.
      if (found.selfUid !== null && !pyEq(found.selfUid, uid)) {
        throw new DecodeError('Multiple collecting identities in capture');
      }
      found.selfUid = uid;
      break;
    }
    case PID_PVP_START_BATTLE_NOT:
      found.start = packet;
      break;
    case PID_BATTLE_END_NOT:
      found.end = packet;
      break;
    case PID_RANK_PVP_DATA_ACK: {
      // Handles its own errors, so an unreadable rotation list does not cost the rating that is
      // read next from the same packet.
      readRotation(frame, packet, battle, found.rotation, schema);
      const { rating } = normalizeRankPvpDataAck(packet, schema);
      if (rating !== null) found.ratings.push({ sequence: frame.sequence, rating });
      break;
    }
    case PID_RANK_HISTORY_ACK:
      // A later acknowledgment replaces the count, but one without a list leaves the earlier count
      // standing.
      found.historyEntries = firstList(packet, schema)?.length ?? found.historyEntries;
      break;
  }
}

function readRotation(
  frame: FrameEvent,
  packet: Decoded,
  battle: BattlePlace,
  rotation: Findings['rotation'],
  schema: ProtocolSchema,
): void {
  // The list comes each time the player opens the ranked page, and is the same all week: a few copies are enough.
  if (rotation.observations.length >= MAX_ROTATIONS) return;
  try {
    // The entries are worked out before `push` runs, so a failing list adds no half-filled
    // observation.
    rotation.observations.push({
      packet_id: frame.packetId,
      sequence: frame.sequence,
      server_port: frame.sport,
      temporal_relation: observedRelation(frame, battle.start, battle.serverKey),
      entries: rotationList(packet, schema),
    });
  } catch {
    addIssue(rotation.issues, 'Ranked rotation list missing or unsupported; no zero levels inferred');
  }
}

// ---- Facts that need several packets. ----

function finalSnapshot(draft: Decoded, issues: string[], schema: ProtocolSchema) {
  try {
    return draftSnapshot(draft, schema);
  } catch {
    // This issue concerns the whole draft, so it is listed even when the list is full.
    issues.push('Final draft snapshot unsupported');
    return null;
  }
}

function placePlayer(
  sides: Record<TeamName, Side>,
  selfUid: Decoded,
  knownSelfUids: Iterable<string> | null,
): Placement {
  const { Ateam: sideA, Bteam: sideB } = sides;
  const self =
    selfUid === null
      ? knownSelfSide(sideA, sideB, knownSelfUids)
      : // If both sides have this uid, the second side counts, as in all stored records.
        ([sideB, sideA].find((side) => pyEq(sideUid(side), selfUid)) ?? null);
  // A uid from the verify packet that matches neither side ends here; `knownSelfUids` is then not
  // tried as a second source.
  if (self === null) return { self, opponent: null, attribution: null };
  return {
    self,
    opponent: self === sideA ? sideB : sideA,
    attribution: selfUid === null ? 'known-uid' : 'verify',
  };
}

/** The rating that is listed with the opponent's uid; null unless there is exactly one. */
function opponentRating(ratings: Decoded, uid: Decoded, schema: ProtocolSchema): number | null {
  // Entries are pairs of uid and rating. For uid 8, the list [8, 1500], [5, 1400] gives 1500.
  // Pairs whose rating is not an integer are dropped before counting, so they do not make the
  // result ambiguous.
  const [rating, ...others] = pyOrEmptyList<Decoded>(ratings)
    .map((entry) => orderedValues(entry, schema))
    .filter((pair) => pair.length === 2 && pyEq(at(pair, 0), uid))
    .map((pair) => at(pair, 1))
    .filter(pyIsInt);
  if (rating === undefined || others.length > 0) return null;
  // A rating outside 0 to 100000 is treated as not found rather than clamped.
  return rating >= 0 && rating <= 100000 ? Number(rating) : null;
}

function checkedEndMatchId(end: Decoded, matchId: Decoded, doubt: string | null, schema: ProtocolSchema) {
  const endMatchId = battleEndMatchId(end, schema);
  const bothKnown = endMatchId !== null && matchId !== null;
  // Two known ids that differ are refused even when there was no doubt about the end.
  if (bothKnown && !pyEq(endMatchId, matchId)) {
    throw new DecodeError('Battle end belongs to a different match; capture one match at a time');
  }
  // By now two known ids are equal, which settles a doubt. If either is unknown, the doubt stands
  // and its message is thrown. Without a doubt an unknown id is accepted.
  if (doubt !== null && !bothKnown) throw new DecodeError(doubt);
  return endMatchId;
}

// ---- Counts over all frames. ----

function countBy<T>(items: readonly T[], keyOf: (item: T) => string): Map<string, number> {
  const counts = new Map<string, number>();
  for (const item of items) {
    const key = keyOf(item);
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}

function packetCounts(frames: readonly FrameEvent[]): Map<string, number> {
  const counts = countBy(frames, (frame) => String(frame.packetId));
  // Sorted as numbers, because the keys are strings and '1609' would come before '612' as text.
  return new Map([...counts].sort(([left], [right]) => Number(left) - Number(right)));
}

function serverPorts(frames: readonly FrameEvent[]): number[] {
  // Frames run in both directions, so the server's port may be the source or the destination. Both
  // are gathered and the client's ports filtered out afterwards.
  const ports = new Set(frames.flatMap((frame) => [frame.sport, frame.dport]));
  return [...ports].filter(isServerPort).sort((left, right) => left - right);
}
