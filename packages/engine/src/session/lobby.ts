// Handles the frames of lobby connections: finds the match to keep them with, and reads what they show.
import { PID_ARENA_VERIFY_ACK, PID_RANK_PVP_DATA_ACK } from '@orvane/capture';
import { type Attributed, weightOf } from './attributed.ts';
import { isObservable, isServerFrame } from './frame-kinds.ts';
import { noteUnknown } from './holds.ts';
import { observe } from './observations.ts';
import type { SessionState, TrackedConnection, TrackedMatch } from './state.ts';
import { warn } from './warnings.ts';

/**
 * Adds a frame to the open lobby window: the lobby frames of the match that owns the lobby, or those that wait for the
 * next match.
 */
export function toWindow(session: SessionState, att: Attributed): void {
  const { owner } = session;
  if (owner === null) {
    session.pending.add(att);
    return;
  }
  owner.lastTicks = att.frame.arrivalTicks;
  keepFrame(session, owner, 'lobby', att);
}

/**
 * The most memory that one match's frames may take: no real match needs nearly as much. The lobby's frames are kept
 * only while half of it is free, so that there is always room for the fight.
 */
const MAX_MATCH_BYTES = 64 * 1024 * 1024;
const MAX_LOBBY_BYTES = 32 * 1024 * 1024;

/** Adds a frame to one of a match's lists. Frames beyond the limit are passed over, with one warning. */
export function keepFrame(
  session: SessionState,
  match: TrackedMatch,
  list: 'frames' | 'lobby',
  att: Attributed,
): void {
  // If a fight goes on over another connection, its turns are in the list 'lobby'.
  const isFight = list === 'frames' || att.connKey === match.reconnectKey;
  if (match.bytes < (isFight ? MAX_MATCH_BYTES : MAX_LOBBY_BYTES)) {
    match.bytes += weightOf(att);
    match[list].push(att);
  } else if (!match.isFull) {
    match.isFull = true;
    const count = match.frames.length + match.lobby.length;
    const message = `more than ${count} frames came during this match: the others were passed over`;
    warn(session, 'match', message, att.frame, match);
  }
}

/** Takes a frame of a lobby connection. */
export function takeLobbyFrame(session: SessionState, conn: TrackedConnection, att: Attributed): void {
  const { frame } = att;
  conn.routed.add(att);
  toWindow(session, att);
  noteUnknown(session, att, session.owner);
  if (!isObservable(frame)) return;
  if (frame.packetId === PID_RANK_PVP_DATA_ACK && isForeign(session, conn)) {
    att.foreignRating = true;
    session.stats.foreignObservations += 1;
  } else {
    observe(session, att, session.owner);
  }
}

/**
 * The player's own client sends heartbeats over its lobby connection. A connection without any, beside one that has
 * them, is another account's.
 */
function isForeign(session: SessionState, conn: TrackedConnection): boolean {
  return !conn.heartbeat && session.connections.values().some(({ heartbeat }) => heartbeat);
}

/** Decides that an unclassified connection is the lobby's, and gives the lobby the frames that were held. */
export function flushHeld(session: SessionState, conn: TrackedConnection): void {
  if (conn.kind !== 'unclassified') return;
  const { held } = conn;
  conn.kind = 'lobby';
  conn.held = [];
  for (const att of held) takeLobbyFrame(session, conn, att);
}

/** Before the lobby window closes, adds the frames that came while it was open and are still held. */
export function sealWindow(session: SessionState): void {
  for (const conn of session.connections.values()) {
    // As long as the server has only sent a verify acknowledgement, the connection may open the next match. Its frames
    // then belong to that match, and stay held.
    const speaks = conn.held.some(
      ({ frame }) => isServerFrame(frame) && frame.packetId !== PID_ARENA_VERIFY_ACK,
    );
    if (speaks) flushHeld(session, conn);
  }
}
