// Writes what a match's document holds besides the two sides: the draft, rotation lists and ratings.
import { PID_RANK_PVP_DATA_ACK } from '@orvane/capture';
import { type DecodedMatch, type DraftSnapshotRecord, dumpsJson, type SessionMatch } from '@orvane/engine';
import type { StoreContext } from '../context.ts';
import { type Columns, insertRow } from '../insert-row.ts';
import { instant } from '../instants.ts';
import { entriesJson, isRating } from '../observations.ts';
import { containingWeek, ensureWeek, fillWeek, ROTATION_EVIDENCE_SOURCE, weekStart } from '../weeks.ts';

/**
 * The session counts lobby traffic to a match from this long before its start until this long after its end: its
 * `lobbyLookbackSeconds` and `settleSeconds`.
 */
const LOBBY_LOOKBACK_MS = 600_000;
const SETTLE_MS = 120_000;

/**
 * Writes the draft step by step. Nothing reads these rows yet, but once the match's slice is deleted, nothing else tells
 * the steps.
 */
export function writeDraftEvents({ driver }: StoreContext, decoded: DecodedMatch, matchId: bigint): void {
  let ordinal = 0;
  const write = (kind: string, frame: DraftFrame | null, columns: Columns) =>
    insertRow(driver, 'draft_events', {
      match_id: matchId,
      ordinal: ordinal++,
      kind,
      sequence: frame?.sequence ?? null,
      stream_offset: frame?.stream_offset ?? null,
      direction: frame?.direction ?? null,
      ...columns,
    });
  const draft = decoded.draft_evidence;
  for (const event of draft.snapshots)
    write('snapshot', event, event.snapshot ? stateOf(event.snapshot) : {});
  for (const event of draft.pre_ban_requests) {
    write('pre-ban-request', event, { snapshot: dumpsJson(event.values) });
  }
  for (const event of draft.draft_ban_requests) {
    write('draft-ban-request', event, { snapshot: dumpsJson(event.value) });
  }
  for (const event of draft.acknowledgments) {
    const { packet_id, result } = event;
    write('acknowledgment', event, { snapshot: dumpsJson({ packet_id, result }) });
  }
  if (draft.final_snapshot) write('final-snapshot', null, stateOf(draft.final_snapshot));
}

interface DraftFrame {
  sequence: bigint;
  stream_offset: number;
  direction: string;
}

function stateOf(snapshot: DraftSnapshotRecord): Columns {
  return { phase: snapshot.phase, active_team: snapshot.active_team, snapshot: dumpsJson(snapshot) };
}

/**
 * Writes the rotation-ban lists seen with a match. One counts as the list of the match's week only if all traffic of
 * the match lies inside that week: close to the change, it may be the other week's.
 */
export function writeRotationEvidence(
  context: StoreContext,
  decoded: DecodedMatch,
  matchId: bigint,
  observedAt: string,
  timing: SessionMatch['timing'],
): void {
  const weekOf = containingWeek(observedAt);
  if (weekOf === null) return;
  const fills = windowInWeek(timing);
  for (const observation of decoded.rotation_evidence.observations) {
    const entries = entriesJson(observation.entries);
    ensureWeek(context, weekOf);
    insertRow(context.driver, 'rotation_observations', {
      observed_at: observedAt,
      week_of: weekOf,
      entries,
      source: ROTATION_EVIDENCE_SOURCE,
      match_id: matchId,
      server_port: observation.server_port,
      temporal_relation: observation.temporal_relation,
    });
    if (fills) fillWeek(context, weekOf, entries, observedAt, ROTATION_EVIDENCE_SOURCE);
  }
}

function windowInWeek({ startedAt, battleStartedAt, endedAt, closedAt }: SessionMatch['timing']): boolean {
  const started = instant(startedAt);
  if (started === null) return false;
  const last = Math.max(
    ...[startedAt, battleStartedAt, endedAt, closedAt].map((at) => instant(at) ?? started),
  );
  return weekStart(started - LOBBY_LOOKBACK_MS) === weekStart(last + SETTLE_MS);
}

/** Writes the ratings seen with a match. These rows are replaced whenever the match is written again. */
export function writeRatingEvidence(
  { driver }: StoreContext,
  decoded: DecodedMatch,
  matchId: bigint,
  observedAt: string | null,
  selfUid: bigint | null,
): void {
  for (const { rating, sequence } of decoded.ranked_rating.observations) {
    if (!isRating(rating)) continue;
    insertRow(driver, 'rating_observations', {
      observed_at: observedAt,
      uid: selfUid,
      rating,
      source_packet: PID_RANK_PVP_DATA_ACK,
      match_id: matchId,
      sequence,
      ingest_copy: 1,
    });
  }
}
