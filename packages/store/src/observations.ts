// Stores what the lobby shows: the week's rotation list, and ratings. The same packet is stored once, even if it is
// read again.
import { integer } from '@orvane/base';
import type { StoreContext } from './context.ts';
import type { SqlInteger } from './driver.ts';
import { StoreError } from './errors.ts';
import { idOf } from './ids.ts';
import { insertRow } from './insert-row.ts';
import { containingWeek, ensureWeek, fillWeek, ROTATION_EVIDENCE_SOURCE } from './weeks.ts';

/**
 * The highest rating accepted; 100,001 is refused.
 */
export const RATING_MAX = 100_000;

export interface RotationObservationInput {
  observedAt: string;
  entries: readonly { gameId: number; level: number }[];
  matchId?: string | SqlInteger | null;
  serverPort?: number | null;
  /** What saw the list, such as "live-lobby" or "import-lobby". */
  source: string;
  temporalRelation?: string | null;
}

export interface RatingObservationInput {
  rating: SqlInteger;
  uid?: string | SqlInteger | null;
  matchId?: string | SqlInteger | null;
  sourcePacket?: number | null;
  sequence?: SqlInteger | null;
  observedAt: string;
  lobbyClientPort?: number | null;
  lobbyServerPort?: number | null;
}

/** A rotation list as it is stored: compact JSON, sorted by game id. */
export function entriesJson(entries: readonly { game_id: number; level: number }[]): string {
  // Sorts a copy, so the caller's list keeps its order.
  const sorted = entries.toSorted((a, b) => a.game_id - b.game_id);
  // The list of names fixes the order of the properties and drops others. Equal lists thus give
  // equal text, which recordRotationObservation relies on when it compares entries in SQL. Levels
  // 1 for game 1204 and 2 for 1102 become [{"game_id":1102,"level":2},{"game_id":1204,"level":1}].
  return JSON.stringify(sorted, ['game_id', 'level']);
}

/**
 * Looks for a row with the same week, time, entries and server port. If there is one, it only
 * gains a missing match id; otherwise a row is added and offered to the week. `inserted` tells
 * which happened, and `weekOf` is given in both cases.
 */
export function recordRotationObservation(
  context: StoreContext,
  input: RotationObservationInput,
): { weekOf: string; inserted: boolean } {
  const { driver } = context;
  const { observedAt, source, serverPort = null, temporalRelation = null } = input;
  const weekOf = containingWeek(observedAt);
  // Without a zone the instant, and so its week, is unknown. Refusing here comes before anything
  // is written.
  if (weekOf === null) {
    throw new StoreError('RotationObservationInput.observedAt must be a zoned ISO instant');
  }
  const entries = entriesJson(input.entries.map(({ gameId, level }) => ({ game_id: gameId, level })));
  const matchId = idOf(input.matchId);
  return driver.transaction(() => {
    // The source is not compared, because the same packet may be seen live and again in an import.
    const seen = driver
      .prepare<{ id: SqlInteger }>(
        `SELECT id FROM rotation_observations
         WHERE week_of = ? AND observed_at = ? AND entries = ? AND server_port IS ?
           AND source <> '${ROTATION_EVIDENCE_SOURCE}'
         ORDER BY id LIMIT 1`,
      )
      .get(weekOf, observedAt, entries, serverPort);
    if (seen) {
      // The first match id wins, and a later sighting without one erases nothing. The row's source
      // and temporal relation stay those of the first sighting.
      driver
        .prepare('UPDATE rotation_observations SET match_id = coalesce(match_id, ?) WHERE id = ?')
        .run(matchId, seen.id);
      return { weekOf, inserted: false };
    }
    ensureWeek(context, weekOf);
    insertRow(driver, 'rotation_observations', {
      observed_at: observedAt,
      week_of: weekOf,
      entries,
      source,
      match_id: matchId,
      server_port: serverPort,
      temporal_relation: temporalRelation,
    });
    // Reached only for a new observation, so a repeated one can't alter the week. The source is
    // passed on because a list from the lobby replaces one taken from a match.
    fillWeek(context, weekOf, entries, observedAt, source);
    return { weekOf, inserted: true };
  });
}

/**
 * Finds an earlier sighting by time, uid, rating, packet and sequence, and completes it instead of
 * adding a second row. The uid is part of that identity, so a sighting with a uid does not
 * complete one without.
 */
export function recordRatingObservation(
  { driver }: StoreContext,
  input: RatingObservationInput,
): { inserted: boolean } {
  // Left-out values become null, and the lookup compares them with IS. In SQL, = is never true for
  // null, so a rating without a sequence would otherwise be stored at each reading.
  const { rating, observedAt, sourcePacket = null, sequence = null } = input;
  if (!isRating(rating)) {
    throw new StoreError(`RatingObservationInput.rating must be an integer from 0 to ${RATING_MAX}`);
  }
  const uid = idOf(input.uid);
  const matchId = idOf(input.matchId);
  const clientPort = lobbyPort(input, 'lobbyClientPort');
  const serverPort = lobbyPort(input, 'lobbyServerPort');
  return driver.transaction(() => {
    // Rows written with a match (`ingest_copy`) do not count: they are deleted whenever the match is written again.
    const seen = driver
      .prepare<{ id: SqlInteger }>(
        `SELECT id FROM rating_observations
         WHERE observed_at = ? AND uid IS ? AND rating = ? AND source_packet IS ? AND sequence IS ?
           AND ingest_copy = 0
         ORDER BY id LIMIT 1`,
      )
      .get(observedAt, uid, rating, sourcePacket, sequence);
    if (seen) {
      // Each column is filled on its own, and only while it is null. A row without a match takes
      // match 5 and port 50100 from a second sighting; a third with match 6 and port 1 changes
      // neither.
      driver
        .prepare(
          `UPDATE rating_observations
           SET match_id = coalesce(match_id, ?),
             lobby_client_port = coalesce(lobby_client_port, ?),
             lobby_server_port = coalesce(lobby_server_port, ?)
           WHERE id = ?`,
        )
        .run(matchId, clientPort, serverPort, seen.id);
      return { inserted: false };
    }
    insertRow(driver, 'rating_observations', {
      observed_at: observedAt,
      uid,
      rating,
      source_packet: sourcePacket,
      match_id: matchId,
      sequence,
      lobby_client_port: clientPort,
      lobby_server_port: serverPort,
    });
    return { inserted: true };
  });
}

/** Whether a value is an integer that a rating can be. */
export function isRating(value: unknown): value is SqlInteger {
  // Compared with null, not tested for truth, because 0 is a valid rating.
  return integer(value, 0, RATING_MAX) !== null;
}

function lobbyPort(
  input: RatingObservationInput,
  field: 'lobbyClientPort' | 'lobbyServerPort',
): number | null {
  // A port left out is stored as null and skips the range check; one that is given must lie from 0
  // to 65535, and the error names its field.
  const port = input[field] ?? null;
  if (port !== null && integer(port, 0, 65_535) === null) {
    throw new StoreError(`RatingObservationInput.${field} must be an integer from 0 to 65535`);
  }
  return port;
}
