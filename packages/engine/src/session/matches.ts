// What holds of a match in each of its states, and how it leaves the session.
import type { SessionState, TrackedMatch } from './state.ts';

/** When the battle began, as far as the capture shows; null for a match that never reached it. */
export function battleStart(match: TrackedMatch): bigint | null {
  return match.battleTicks ?? match.startMissingTicks;
}

export function awaitsEnd(match: TrackedMatch): boolean {
  return battleStart(match) !== null && match.end === null;
}

/** Whether the client may take the fight up again on a new connection. */
export function mayResume(match: TrackedMatch): boolean {
  return match.state === 'closed' && match.closeReason === 'connection-expired' && awaitsEnd(match);
}

/** Whether a connection that took the fight up again is still open. */
export function awaitsReconnect(session: SessionState, match: TrackedMatch): boolean {
  return match.reconnectKey !== null && mayResume(match) && session.connections.has(match.reconnectKey);
}

/** Takes a finalised or abandoned match out of the session. */
export function forget(session: SessionState, match: TrackedMatch): void {
  session.matches = session.matches.filter((other) => other !== match);
  const conn = session.connections.get(match.connKey);
  if (conn?.match !== match) return;
  conn.kind = 'unclassified';
  conn.match = null;
}
