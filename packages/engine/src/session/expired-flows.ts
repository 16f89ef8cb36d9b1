// The end of a flow: it may close a match, and the last flow of a connection ends what is known of it.
import type { StreamExpired } from '@orvane/capture';
import { leavePacket } from './claims.ts';
import { closeMatch, keepQueue } from './follow-match.ts';
import { flushHeld } from './lobby.ts';
import { battleStart } from './matches.ts';
import { connKeyOf, dropHeadless, dropLobbyBattle } from './routing.ts';
import type { SessionState, TrackedConnection } from './state.ts';
import { isLive, settleNotes } from './warnings.ts';
import { releaseSlices, settleFlow } from './write-slices.ts';

export function onExpired(session: SessionState, event: StreamExpired): void {
  const { flowKey } = event;
  session.bursts.delete(flowKey);
  if (session.waiting.length > 0) {
    for (const job of session.waiting) settleFlow(session, job, flowKey);
    releaseSlices(session);
  }
  session.runs?.forget(flowKey);
  const open = session.openPackets.get(flowKey);
  if (open !== undefined) leavePacket(session, open);
  session.openPackets.delete(flowKey);

  const conn = session.connections.get(connKeyOf(session, event)) ?? null;
  session.connKeys.delete(flowKey);
  settleNotes(session, flowKey, conn);
  if (conn === null) return;
  conn.flows.set(flowKey, true);
  closeMatchOf(session, conn, event);
  for (const ended of conn.flows.values()) if (!ended) return;
  forgetConnection(session, conn);
}

/** A match ends with its server's flow. The end of the capture is no end of the connection. */
function closeMatchOf(session: SessionState, { match }: TrackedConnection, event: StreamExpired): void {
  if (!isLive(match) || match.flowKey !== event.flowKey || event.reason === 'end') return;
  if (event.reason === 'idle' && battleStart(match) === null) keepQueue(session, match, event);
  closeMatch(session, match, 'connection-expired', event.arrivalTicks);
}

/** Far more than the clients of one computer have. Each match and each rating is held against every open connection. */
const MAX_CONNECTIONS = 1024;

/** Ends the oldest connection when a flood of them would fill the memory. */
export function capConnections(session: SessionState): void {
  if (session.connections.size <= MAX_CONNECTIONS) return;
  const oldest = session.connections.values().next().value!;
  const { match } = oldest;
  if (isLive(match)) closeMatch(session, match, 'connection-expired', match.lastTicks);
  forgetConnection(session, oldest);
}

function forgetConnection(session: SessionState, conn: TrackedConnection): void {
  flushHeld(session, conn);
  dropHeadless(session, conn);
  dropLobbyBattle(session, conn);
  for (const flowKey of conn.flows.keys()) session.bursts.delete(flowKey);
  session.connections.delete(conn.key);
  session.settings.claimer?.expired?.(conn.key);
}
