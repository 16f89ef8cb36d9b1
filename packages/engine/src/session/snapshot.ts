// Describes a match for the session's events, as far as it has come.
import {
  PID_BATTLE_GIVEUP_ACK,
  PID_RANK_HISTORY_ACK,
  PID_VERIFY_REQ,
  schemaVersionOf,
  ticksToIsoString,
} from '@orvane/capture';
import { assembleExtras } from '../match/extras.ts';
import type {
  DecodedMatch,
  EndTransport,
  MatchExtras,
  MatchState,
  RankHistoryEntry,
  SessionMatch,
  StartDigest,
} from '../types.ts';
import { type Attributed, isClaimed } from './attributed.ts';
import { endDigest, rankHistory, startDigest, verifyUid } from './decoding.ts';
import { isBattleStart, isClientVerify, isObservable, isServerFrame } from './frame-kinds.ts';
import { attributed } from './sort-frames.ts';
import type { SessionState, TrackedMatch } from './state.ts';
import { matchIdText } from './warnings.ts';

/**
 * Returns a copy, which later changes to the match do not reach. `all` are the frames from which the match's record is
 * built.
 */
function snapshot(
  session: SessionState,
  match: TrackedMatch,
  all: readonly Attributed[] = attributed(session, match),
): SessionMatch {
  const { start, end, flow, tsResolution, holds } = match;
  const { claimer, schema } = session.settings;
  const endedTicks = end?.frame.arrivalTicks ?? null;
  const ids = new Set(all.map((att) => att.frame.packetId));
  const own = match.frames.filter(
    (att) => att.frame.packetId !== PID_VERIFY_REQ && !isClaimed(claimer, att),
  ).length;
  return {
    matchId: matchIdText(match),
    status: holds.length > 0 ? 'held' : end !== null ? 'complete' : 'unfinished',
    decoded: null,
    holds: [...holds],
    warnings: [...all.flatMap((att) => att.notes.map((note) => note.text)), ...match.warnings],
    timing: {
      startedAt: ticksToIsoString(match.startedTicks, tsResolution),
      battleStartedAt: isoOf(start?.frame.arrivalTicks ?? null, tsResolution),
      endedAt: isoOf(endedTicks, tsResolution),
      closedAt: isoOf(match.closedTicks, tsResolution),
    },
    connections: {
      battle: { clientPort: flow.dport, serverPort: flow.sport, ipVersion: flow.ipVersion },
      lobby: lobbyPorts(match),
      endTransport: endTransport(match),
    },
    evidence: { path: null, bytes: 0, packets: 0 },
    schemaVersion: schemaVersionOf(schema),
    counts: {
      frames: all.length,
      unknownPacketIds: ids.difference(session.knownIds).size,
      matchFrames: own + (end === null ? 0 : 1),
    },
    extras: extras(session, match, all),
  };
}

function isoOf(ticks: bigint | null, tsResolution: number): string | null {
  return ticks === null ? null : ticksToIsoString(ticks, tsResolution);
}

function endTransport({ end, connKey }: TrackedMatch): EndTransport | null {
  if (end === null) return null;
  return end.connKey === connKey ? 'battle-connection' : 'separate-server-connection';
}

/**
 * The ports of the lobby connection. An end that did not come over the battle's connection is taken to have come over
 * the lobby's.
 */
function lobbyPorts(match: TrackedMatch): SessionMatch['connections']['lobby'] {
  const shown =
    endTransport(match) === 'separate-server-connection'
      ? match.end
      : match.lobby.find((att) => isObservable(att.frame) && !att.foreignRating);
  return shown ? { clientPort: shown.frame.dport, serverPort: shown.frame.sport } : null;
}

// ---- What is known of a match besides its record. ----

/**
 * Each time the player opens the rank history, all its entries are sent again. Nobody opens it so often during one
 * match.
 */
const MAX_MATCH_HISTORY = 10_000;

function extras(session: SessionState, match: TrackedMatch, all: readonly Attributed[]): MatchExtras {
  // A fight that was given up before the battle's start was a boss fight on the same connection.
  const fight = match.frames.slice(match.frames.findIndex((att) => isBattleStart(att.frame)) + 1);
  // `all` lacks the actions and choices that came after a reconnect, but not the acknowledgement of a give-up.
  const resumed = all.filter((att) => att.connKey === match.reconnectKey);
  let history: RankHistoryEntry[] | null = null;
  for (const att of all) {
    if (att.frame.packetId !== PID_RANK_HISTORY_ACK || !isServerFrame(att.frame)) continue;
    if (history !== null && history.length >= MAX_MATCH_HISTORY) break;
    const entries = rankHistory(session, att);
    if (entries !== null) history = [...(history ?? []), ...entries];
  }
  return assembleExtras({
    start: appliedStart(session, match),
    selfUid: match.placed ? match.placed.selfUid : namedUid(session, match),
    selfAttribution: match.placed?.attribution ?? null,
    end: match.end && endDigest(session, match.end),
    giveUpAckSeen: [...fight, ...resumed].some(isGiveUpAck),
    rankHistory: history,
  });
}

function isGiveUpAck({ frame }: Attributed): boolean {
  return frame.packetId === PID_BATTLE_GIVEUP_ACK && isServerFrame(frame);
}

function namedUid(session: SessionState, match: TrackedMatch) {
  for (const att of match.frames) {
    const uid = isClientVerify(att.frame) ? verifyUid(session, att) : null;
    if (uid !== null) return uid;
  }
  return null;
}

/** The digest of the battle's start; null if the start was not captured or does not decode. */
export function appliedStart(session: SessionState, match: TrackedMatch): StartDigest | null {
  return match.start && startDigest(session, match.start);
}

// ---- The events that carry a snapshot. ----

export function emitOpened(session: SessionState, match: TrackedMatch, ticks: bigint): void {
  session.events.push({
    kind: 'match-opened',
    key: match.key,
    match: snapshot(session, match),
    state: match.state,
    at: ticksToIsoString(ticks, match.tsResolution),
  });
}

export function emitUpdated(
  session: SessionState,
  match: TrackedMatch,
  reason: Exclude<MatchState, 'queueing'>,
  ticks: bigint,
): void {
  session.events.push({
    kind: 'match-updated',
    key: match.key,
    match: snapshot(session, match),
    state: match.state,
    reason,
    at: ticksToIsoString(ticks, match.tsResolution),
  });
}

export function emitClosed(
  session: SessionState,
  match: TrackedMatch,
  all: readonly Attributed[],
  decoded: DecodedMatch | null,
  evidence: SessionMatch['evidence'],
): void {
  const closed: SessionMatch = { ...snapshot(session, match, all), decoded, evidence };
  session.stats.matchesClosed += 1;
  session.stats[closed.status] += 1;
  session.events.push({
    kind: 'match-closed',
    key: match.key,
    match: closed,
    state: 'closed',
    closeReason: match.closeReason!,
    at: ticksToIsoString(match.closedTicks!, match.tsResolution),
  });
}
