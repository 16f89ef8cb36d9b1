// What holds of a match in each of its states, and how it leaves the session.
import type { CloseReason } from '../types.ts';
import { weightOf } from './frame-kinds.ts';
import type { Attributed, SessionState, TrackedMatch } from './state.ts';
import { warn } from './warnings.ts';

/** No match brings nearly as much. The lobby has a share of it, so that a talkative one costs nothing of the fight. */
const MAX_MATCH_BYTES = 64 * 1024 * 1024;
const MAX_LOBBY_BYTES = 32 * 1024 * 1024;

/** When the battle began, as far as the capture shows; null for a match that never reached it. */
export function battleStart(match: TrackedMatch): bigint | null {
  return match.battleTicks ?? match.startMissingTicks;
}

export function awaitsEnd(match: TrackedMatch): boolean {
  return battleStart(match) !== null && match.end === null;
}

/** A fight can go on when its connection was lost, and when the capture's clock was set forward. */
const MAY_GO_ON: ReadonlySet<CloseReason | null> = new Set(['connection-expired', 'unfinished-timeout']);

/** Whether a new connection may take the fight up again. */
export function mayResume(match: TrackedMatch): boolean {
  return match.state === 'closed' && MAY_GO_ON.has(match.closeReason) && awaitsEnd(match);
}

/** Whether a connection that took the fight up again is still open. */
export function awaitsReconnect(session: SessionState, match: TrackedMatch): boolean {
  return match.reconnectKey !== null && mayResume(match) && session.connections.has(match.reconnectKey);
}

/** Keeps a frame with its match, or passes it over, with one warning, where more would fill the memory. */
export function keepFrame(
  session: SessionState,
  match: TrackedMatch,
  frames: Attributed[],
  att: Attributed,
): void {
  // The turns of a fight that goes on over another connection come by way of the lobby's window.
  const isLobby = frames === match.lobby && att.connKey !== match.reconnectKey;
  if (match.bytes < (isLobby ? MAX_LOBBY_BYTES : MAX_MATCH_BYTES)) {
    match.bytes += weightOf(att);
    frames.push(att);
  } else if (!match.isFull) {
    match.isFull = true;
    const what = isLobby ? 'the lobby sent' : 'came';
    const message = `more than ${match.frames.length + match.lobby.length} frames ${what} during this match: the others were passed over`;
    warn(session, 'match', message, att.frame, match);
  }
}

/** Takes a finalised or abandoned match out of the session. */
export function forget(session: SessionState, match: TrackedMatch): void {
  session.matches = session.matches.filter((other) => other !== match);
  const conn = session.connections.get(match.connKey);
  if (conn?.match !== match) return;
  conn.kind = 'unclassified';
  conn.match = null;
}
