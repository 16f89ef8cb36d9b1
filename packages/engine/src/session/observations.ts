// Turns the lobby's rank data and rank history into observations, whichever connection carried them.
import {
  type DecodedObject,
  genericNumbered,
  PID_RANK_PVP_DATA_ACK,
  ticksToIsoString,
} from '@orvane/capture';
import { firstList } from '../decoded-values.ts';
import { normalizeRankPvpDataAck, rotationList } from '../match/readers.ts';
import type { LobbyObservation, RotationEntry } from '../types.ts';
import type { Attributed } from './attributed.ts';
import { decode, rankHistory } from './decoding.ts';
import type { SessionState, TrackedMatch } from './state.ts';
import { isFlood, matchIdText } from './warnings.ts';

/** Tells what a server's rank data or rank history shows; the match given is the one it belongs to. */
export function observe(session: SessionState, att: Attributed, match: TrackedMatch | null): void {
  const packet = decode(session, att, match);
  if (packet === null || isFlood(session, att.frame)) return;
  const { schema } = session.settings;
  if (att.frame.packetId === PID_RANK_PVP_DATA_ACK) {
    const entries = readRotation(packet, session);
    if (entries !== null) emit(session, att, match, { kind: 'rotation-list', entries });
    const { rating } = normalizeRankPvpDataAck(packet, schema);
    if (rating !== null) emit(session, att, match, { kind: 'rating', rating });
    return;
  }
  const entriesInAck = firstList(packet, schema)?.length ?? null;
  emit(session, att, match, {
    kind: 'rank-history',
    entriesInAck,
    // An acknowledgement without a list tells nothing of the history, an empty list that there is none.
    historyEntries: entriesInAck === null ? null : rankHistory(session, att),
    raw: genericNumbered(packet, schema),
  });
}

/** Null for an acknowledgement without a readable list: there is nothing to tell of then. */
function readRotation(packet: DecodedObject, session: SessionState): RotationEntry[] | null {
  try {
    return rotationList(packet, session.settings.schema);
  } catch {
    return null;
  }
}

function emit(
  session: SessionState,
  { frame }: Attributed,
  match: TrackedMatch | null,
  shown: Pick<LobbyObservation, 'kind'> & Partial<LobbyObservation>,
): void {
  session.stats.observations += 1;
  const { arrivalTicks, tsResolution, interfaceId, flow, flowKey, packetId, sequence } = frame;
  const observation = {
    at: ticksToIsoString(arrivalTicks, tsResolution),
    arrivalTicks,
    tsResolution,
    interfaceId,
    flow,
    flowKey,
    serverPort: frame.sport,
    packetId,
    sequence,
    matchKey: match?.key ?? null,
    matchId: matchIdText(match),
    entries: null,
    rating: null,
    entriesInAck: null,
    historyEntries: null,
    raw: null,
    ...shown,
  };
  session.events.push({ kind: 'lobby-observation', observation });
}
