// Writes what a match's document observed besides its sides: the draft, rotation lists and ratings.
import { type DecodedMatch, dumpsJson, type SessionMatch } from '@orvane/engine';
import type { StoreContext } from '../context.ts';
import type { SqlValue } from '../driver.ts';
import { instant } from '../instants.ts';
import { entriesJson, insertRotationObservation, isRating } from '../observations.ts';
import { containingWeek, ensureWeek, fillWeek, ROTATION_EVIDENCE_SOURCE } from '../weeks.ts';

/** How far before its start a match takes lobby traffic, and how long after its end. */
const LOBBY_LOOKBACK_MS = 600_000;
const SETTLE_MS = 120_000;

/** The packet that carries the player's ranked data. */
const RANKED_DATA_PACKET = 1673;

export function writeDraftEvents({ driver }: StoreContext, decoded: DecodedMatch, matchId: bigint): void {
  const insert = driver.prepare(
    `INSERT INTO draft_events
       (match_id, ordinal, kind, sequence, stream_offset, direction, phase, active_team, snapshot)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  let ordinal = 0;
  const write = (kind: string, frame: readonly SqlValue[], phase: SqlValue, team: SqlValue, body: SqlValue) =>
    insert.run(matchId, ordinal++, kind, ...frame, phase, team, body);
  const frameOf = (event: { sequence: bigint; stream_offset: number; direction: string }) => [
    event.sequence,
    event.stream_offset,
    event.direction,
  ];
  const draft = decoded.draft_evidence;
  for (const event of draft.snapshots) {
    const { snapshot } = event;
    write(
      'snapshot',
      frameOf(event),
      snapshot?.phase ?? null,
      snapshot?.active_team ?? null,
      snapshot && dumpsJson(snapshot),
    );
  }
  for (const event of draft.pre_ban_requests) {
    write('pre-ban-request', frameOf(event), null, null, dumpsJson(event.values));
  }
  for (const event of draft.draft_ban_requests) {
    write('draft-ban-request', frameOf(event), null, null, dumpsJson(event.value));
  }
  for (const event of draft.acknowledgments) {
    const { packet_id, result } = event;
    write('acknowledgment', frameOf(event), null, null, dumpsJson({ packet_id, result }));
  }
  const last = draft.final_snapshot;
  if (last) write('final-snapshot', [null, null, null], last.phase, last.active_team, dumpsJson(last));
}

/** A match's rotation lists describe its week only when all the traffic it may hold lies inside that week. */
export function writeRotationEvidence(
  context: StoreContext,
  decoded: DecodedMatch,
  matchId: bigint,
  observedAt: string,
  timing: SessionMatch['timing'],
): void {
  const weekOf = containingWeek(observedAt);
  if (weekOf === null) return;
  const fills = windowInWeek(weekOf, timing);
  for (const observation of decoded.rotation_evidence.observations) {
    const entries = entriesJson(observation.entries);
    ensureWeek(context, weekOf);
    insertRotationObservation(context, {
      observedAt,
      weekOf,
      entries,
      source: ROTATION_EVIDENCE_SOURCE,
      matchId,
      serverPort: observation.server_port,
      temporalRelation: observation.temporal_relation,
    });
    if (fills) fillWeek(context, weekOf, entries, observedAt, ROTATION_EVIDENCE_SOURCE);
  }
}

function windowInWeek(weekOf: string, timing: SessionMatch['timing']): boolean {
  const started = instant(timing.startedAt);
  if (started === null) return false;
  const { startedAt, battleStartedAt, endedAt, closedAt } = timing;
  const times = [startedAt, battleStartedAt, endedAt, closedAt].map(instant).filter((time) => time !== null);
  const edges = [started - LOBBY_LOOKBACK_MS, Math.max(...times) + SETTLE_MS];
  return edges.every((edge) => containingWeek(new Date(edge).toISOString()) === weekOf);
}

/** These copies of the lobby's ratings come and go with the match. */
export function writeRatingEvidence(
  { driver }: StoreContext,
  decoded: DecodedMatch,
  matchId: bigint,
  observedAt: string | null,
  selfUid: bigint | null,
): void {
  const insert = driver.prepare(
    `INSERT INTO rating_observations
       (observed_at, uid, rating, source_packet, match_id, sequence, ingest_copy)
     VALUES (?, ?, ?, ${RANKED_DATA_PACKET}, ?, ?, 1)`,
  );
  for (const { rating, sequence } of decoded.ranked_rating.observations) {
    if (isRating(rating)) insert.run(observedAt, selfUid, rating, matchId, sequence);
  }
}
