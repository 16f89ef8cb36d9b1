// The life of a ranked match: what opens it, what moves it on, what closes it, and when it is finalised.
import {
  PID_ARENA_CONNECTION_EXPIRED_NOT,
  PID_ARENA_MATCH_NOT,
  PID_ARENA_VERIFY_ACK,
  PID_RANK_PVP_DATA_ACK,
  pyIsInt,
  type StreamExpired,
  ticksBetween,
} from '@orvane/capture';
import { valueAt } from '../decoded-values.ts';
import { BATTLE_ACTION_IDS, DRAFT_FIRST, DRAFT_LAST } from '../packet-ids.ts';
import type { CloseReason, Integer, MatchState } from '../types.ts';
import type { Attributed } from './attributed.ts';
import { awaitsEnd, sameId, takeParkedEnd } from './battle-ends.ts';
import { decode } from './decoding.ts';
import { finalize } from './finalize.ts';
import { chargeNotes } from './flow-notes.ts';
import { isBattleStart, isClientVerify, isObservable, isServerFrame } from './frame-kinds.ts';
import { noteUnknown } from './holds.ts';
import { keepFrame, sealWindow, takeLobbyFrame } from './lobby.ts';
import { observe } from './observations.ts';
import { emitOpened, emitUpdated } from './snapshot.ts';
import type { SessionState, TrackedConnection, TrackedMatch } from './state.ts';
import { isFlood, warn } from './warnings.ts';

// ---- A match opens when the server lets the player queue, or with its battle if the capture begins later. ----

/**
 * More matches than the clients of one computer play at once. Each packet is checked against every match, so beyond
 * this number a closed match is finalised before its time.
 */
const MAX_MATCHES = 64;

/** `reclaimed` are the frames that the lobby got from this connection before it was known to be a match's. */
export function openMatch(
  session: SessionState,
  conn: TrackedConnection,
  att: Attributed,
  reclaimed: readonly Attributed[],
): TrackedMatch {
  // Emptied first: sealing the lobby's window would else give these frames to the lobby.
  const { held } = conn;
  conn.held = [];
  const { owner } = session;
  if (owner?.state === 'closed') finish(session, owner);
  else if (owner !== null) sealWindow(session);
  const settling = session.matches.find(({ state }) => state === 'closed');
  if (settling !== undefined && session.matches.length >= MAX_MATCHES) finish(session, settling);

  const fresh = [...reclaimed, ...held, att];
  const carried = takeQueue(session, conn.key, fresh);
  const match = newMatch(session, conn, att, [...carried, ...fresh]);
  for (const own of [...held, att]) noteUnknown(session, own, match);
  if (reclaimed.length > 0) {
    match.warnings.push(
      `connection first taken for the lobby: ${reclaimed.length} frame(s) it carried before its ${att.frame.packetId} ` +
        'were taken back from the lobby window',
    );
  }
  if (carried.length > 0) {
    match.warnings.push(
      `connection idled out while queueing: the ${carried.length} frame(s) of its abandoned queue, ARENA_VERIFY (1687) ` +
        'included, were carried over',
    );
  }
  if (isBattleStart(att.frame)) applyStart(session, match, att);
  emitOpened(session, match, att.frame.arrivalTicks);
  for (const own of held) if (isObservable(own.frame)) observe(session, own, match);
  return match;
}

function newMatch(
  session: SessionState,
  conn: TrackedConnection,
  { frame }: Attributed,
  frames: Attributed[],
): TrackedMatch {
  // The match starts with the server's verify acknowledgement: before that, the connection may have carried a boss
  // fight.
  const first =
    frames.findLast((own) => own.frame.packetId === PID_ARENA_VERIFY_ACK) ??
    frames.find((own) => isServerFrame(own.frame));
  session.stats.matchesOpened += 1;
  const match: TrackedMatch = {
    key: `match-${session.stats.matchesOpened}`,
    state: isBattleStart(frame) ? 'in-battle' : 'queueing',
    connKey: conn.key,
    flow: frame.flow,
    flowKey: frame.flowKey,
    interfaceId: frame.interfaceId,
    tsResolution: frame.tsResolution,
    frames,
    lobby: session.pending.take(frame),
    bytes: 0,
    isFull: false,
    start: null,
    end: null,
    matchId: null,
    startedTicks: first!.frame.arrivalTicks,
    battleTicks: null,
    battleOverTicks: null,
    reconnectKey: null,
    closedTicks: null,
    settleTicks: null,
    lastTicks: frame.arrivalTicks,
    closeReason: null,
    holds: [],
    warnings: [],
    gaps: [],
    verifyWithEarlier: false,
    placed: null,
  };
  session.owner = match;
  session.matches = [...session.matches, match];
  conn.kind = 'match';
  conn.match = match;
  return match;
}

// ---- The frames of its connection move the match on. ----

const COURSE: readonly MatchState[] = ['queueing', 'matched', 'drafting', 'in-battle', 'ended', 'closed'];

export function onMatchFrame(session: SessionState, match: TrackedMatch, att: Attributed): void {
  const { frame } = att;
  const { packetId, arrivalTicks } = frame;
  match.lastTicks = arrivalTicks;
  if (isBattleStart(frame) && match.battleTicks !== null) {
    onSecondStart(session, match, att);
    return;
  }
  keepFrame(session, match, 'frames', att);
  noteUnknown(session, att, match);
  if (!isServerFrame(frame)) return;
  if (isObservable(frame)) {
    observe(session, att, match);
  } else if (packetId === PID_ARENA_MATCH_NOT) {
    moveOn(session, match, 'matched', att);
  } else if (packetId >= DRAFT_FIRST && packetId <= DRAFT_LAST) {
    moveOn(session, match, 'drafting', att);
  } else if (isBattleStart(frame)) {
    applyStart(session, match, att);
    moveOn(session, match, 'in-battle', att);
  } else if (BATTLE_ACTION_IDS.has(packetId) && match.battleTicks === null) {
    match.battleTicks = arrivalTicks;
    match.warnings.push(
      `battle traffic (packet ${packetId}) arrived before any PVP_START_BATTLE_NOT (1609): the capture lost the battle start`,
    );
    moveOn(session, match, 'in-battle', att);
  } else if (packetId === PID_ARENA_CONNECTION_EXPIRED_NOT) {
    match.battleOverTicks ??= arrivalTicks;
    // The reason 'connection-expired' is for a connection that ends without this packet.
    closeMatch(session, match, '1694', arrivalTicks);
  }
}

function moveOn(
  session: SessionState,
  match: TrackedMatch,
  state: 'matched' | 'drafting' | 'in-battle',
  { frame }: Attributed,
): void {
  if (COURSE.indexOf(state) <= COURSE.indexOf(match.state)) return;
  match.state = state;
  emitUpdated(session, match, state, frame.arrivalTicks);
}

function applyStart(session: SessionState, match: TrackedMatch, att: Attributed): void {
  match.battleTicks = att.frame.arrivalTicks;
  match.start = att;
  match.matchId = startMatchId(session, match, att);
  takeParkedEnd(session, match);
}

function startMatchId(session: SessionState, match: TrackedMatch, att: Attributed): Integer | null {
  const id = valueAt(decode(session, att, match), session.settings.schema, [0, 4, 0]);
  return pyIsInt(id) ? id : null;
}

/** A second start is either a repeat of the first, or the next match on the same connection. */
function onSecondStart(session: SessionState, match: TrackedMatch, att: Attributed): void {
  const { frame } = att;
  if (sameId(match.matchId, startMatchId(session, match, att))) {
    chargeNotes(match, att.notes);
    const message = `duplicate PVP_START_BATTLE_NOT for match ${match.matchId} ignored`;
    warn(session, 'match', message, frame, match);
    return;
  }
  if (isFlood(session, frame)) return;
  match.battleOverTicks ??= frame.arrivalTicks;
  closeMatch(session, match, 'restarted', frame.arrivalTicks);
  finish(session, match);
  const next = openMatch(session, session.connections.get(match.connKey)!, att, []);
  next.verifyWithEarlier = match.frames.some((own) => isClientVerify(own.frame));
}

// ---- A match closes when the server says so, when its connection or its time is over, or with the session. ----

/** A match closes when the server's side of its connection ends, but not because the capture ends (reason 'end'). */
export function onFlowEnd(session: SessionState, match: TrackedMatch, event: StreamExpired): void {
  const { flowKey, reason, arrivalTicks } = event;
  if (flowKey !== match.flowKey || reason === 'end') return;
  if (reason === 'idle' && match.battleTicks === null) keepQueue(session, match, arrivalTicks);
  closeMatch(session, match, 'connection-expired', arrivalTicks);
}

/** Closes and finalises a match because its capture has ended. */
export function endMatch(session: SessionState, match: TrackedMatch, ticks: bigint): void {
  closeMatch(session, match, 'session-closed', ticks);
  if (match.state === 'closed') finish(session, match);
}

/** Closes a match that is not closed yet. One that never reached its battle is abandoned instead. */
function closeMatch(session: SessionState, match: TrackedMatch, reason: CloseReason, ticks: bigint): void {
  if (match.state === 'closed') return;
  if (match.battleTicks === null) {
    abandon(session, match, ticks);
    return;
  }
  match.state = 'closed';
  match.closedTicks = ticks > match.lastTicks ? ticks : match.lastTicks;
  match.settleTicks = match.closedTicks;
  match.closeReason = reason;
  emitUpdated(session, match, 'closed', match.closedTicks);
}

function abandon(session: SessionState, match: TrackedMatch, ticks: bigint): void {
  match.state = 'abandoned';
  session.stats.abandoned += 1;
  if (session.owner === match) session.pending.putBack(match.lobby);
  match.lobby = [];
  forget(session, match);
  emitUpdated(session, match, 'abandoned', ticks);
}

/**
 * Keeps the frames of a queue whose connection fell silent, for example while the computer slept: the connection may
 * still open the match.
 */
function keepQueue(session: SessionState, { connKey, frames }: TrackedMatch, ticks: bigint): void {
  if (frames.some((att) => isClientVerify(att.frame))) session.keptQueue = { connKey, frames, ticks };
}

/**
 * The kept frames of a queue on this connection. None if they are too old, or if the client has named the player again.
 */
function takeQueue(session: SessionState, connKey: string, fresh: readonly Attributed[]): Attributed[] {
  const { keptQueue: kept, settings } = session;
  if (kept?.connKey !== connKey) return [];
  session.keptQueue = null;
  const { arrivalTicks, tsResolution } = fresh.at(-1)!.frame;
  const isOld = ticksBetween(kept.ticks, arrivalTicks, tsResolution) > settings.expiredQueueSeconds;
  return isOld || fresh.some((att) => isClientVerify(att.frame)) ? [] : kept.frames;
}

// ---- A closed match settles: its fight may go on elsewhere, and its end may come late. Then it is finalised. ----

/**
 * Whether the fight of a closed match may still go on: its connection was lost, or its time seemed to be over because
 * the capture's clock was set forward.
 */
function mayResume(match: TrackedMatch): boolean {
  const { closeReason } = match;
  return (closeReason === 'connection-expired' || closeReason === 'unfinished-timeout') && awaitsEnd(match);
}

/** Closes or finalises a match whose time has come. */
export function onTime(session: SessionState, match: TrackedMatch, now: bigint): void {
  const { unfinishedSeconds, settleSeconds } = session.settings;
  const isPast = (since: bigint | null, seconds: number, until = now) =>
    since !== null && ticksBetween(since, until, match.tsResolution) > seconds;
  if (match.state === 'in-battle' && isPast(match.battleTicks, unfinishedSeconds)) {
    closeMatch(session, match, 'unfinished-timeout', now);
  }
  if (match.state !== 'closed') return;
  const { reconnectKey, connKey, battleTicks, closedTicks } = match;
  if (reconnectKey !== null && mayResume(match) && session.connections.has(reconnectKey)) {
    // While the other connection is open, the match does not begin to settle.
    if (now > match.settleTicks!) match.settleTicks = now;
    // A connection that seems silent for too long is forgotten, and recorded anew under the same key when it speaks
    // again. So the clock was set forward if the fight goes on over the match's own connection, or if the match closed
    // later than any fight lasts. `unfinishedSeconds` then counts anew from the match's close.
    const leapt = reconnectKey === connKey || isPast(battleTicks, unfinishedSeconds, closedTicks!);
    if (isPast(leapt ? closedTicks : battleTicks, unfinishedSeconds)) finish(session, match);
  } else if (isPast(match.settleTicks, settleSeconds)) {
    finish(session, match);
  }
}

/**
 * Handles a lobby frame. The player's new rating is the last thing that comes after a match, so it finalises a closed
 * match.
 */
export function onLobbyFrame(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  takeLobbyFrame(session, conn, att);
  const { owner } = session;
  const isOwnRating =
    att.frame.packetId === PID_RANK_PVP_DATA_ACK && isServerFrame(att.frame) && !att.foreignRating;
  if (isOwnRating && owner?.state === 'closed' && !mayResume(owner)) finish(session, owner);
}

/** Finalises a closed match, after its lobby window has got all its frames. */
function finish(session: SessionState, match: TrackedMatch): void {
  if (session.owner === match) sealWindow(session);
  forget(session, match);
  finalize(session, match);
}

/** Takes a match out of the session. */
function forget(session: SessionState, match: TrackedMatch): void {
  session.matches = session.matches.filter((other) => other !== match);
  if (session.owner === match) session.owner = null;
  const conn = session.connections.get(match.connKey);
  if (conn?.match !== match) return;
  conn.kind = 'unclassified';
  conn.match = null;
}
