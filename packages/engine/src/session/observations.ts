// Reports the ratings, rotation lists and rank histories that the server sends, on whichever connection.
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

/**
 * Reports what a packet with rank data or a rank history shows. `match` is the match to which the packet belongs, if
 * any.
 */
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
    // Without a list, nothing is known of the history. An empty list means that the history is empty.
    historyEntries: entriesInAck === null ? null : rankHistory(session, att),
    raw: genericNumbered(packet, schema),
  });
}

/** The week's rotation list; null if the packet has none that can be read. */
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
