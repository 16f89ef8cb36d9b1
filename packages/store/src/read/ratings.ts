// Every rating that was observed, in the order of time.
import type { RatingPoint, RatingSighting } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger, SqlValue } from '../driver.ts';
import { idText } from '../ids.ts';
import { flagOf } from './values.ts';

export function ratingTimeline({ driver }: StoreContext): RatingPoint[] {
  const points: RatingPoint[] = [];
  // Without a limit, SQLite would drop the order.
  driver.visit(
    `SELECT count(visit(observed_at, rating, CAST(match_id AS TEXT), source_packet, pseudonym)) FROM (
       SELECT observed_at, rating, match_id, source_packet, pseudonym
       FROM rating_observations LEFT JOIN players USING (uid)
       ORDER BY observed_at, id LIMIT -1
     )`,
    (
      observedAt: string | null,
      rating: number,
      matchId: string | null,
      sourcePacket: number | null,
      pseudonym: string | null,
    ) => {
      points.push({ observedAt, rating, matchId, sourcePacket, pseudonym });
    },
  );
  return points;
}

/** The sightings as they are stored: most ratings stand there twice, once more for the match that they belong to. */
export function ratingSightings(
  { driver }: StoreContext,
  { from, to }: { from: string; to: string },
): RatingSighting[] {
  return driver
    .prepare<SightingRow>(`${SIGHTINGS} WHERE observed_at BETWEEN ? AND ? ORDER BY seen.observed_at, seen.id`)
    .all(from, to)
    .map(sightingOf);
}

/** The newest sighting before an instant; of one account, or of one that is not known, when an account is given. */
export function ratingSightingBefore(
  { driver }: StoreContext,
  before: string,
  account: string | null,
): RatingSighting | null {
  const ofAccount = account === null ? '' : 'AND coalesce(account, ?) = ?';
  const params: SqlValue[] = account === null ? [] : [account, account];
  const row = driver
    .prepare<SightingRow>(
      `SELECT * FROM (${SIGHTINGS}) WHERE observed_at < ? ${ofAccount} ORDER BY observed_at DESC, id DESC LIMIT 1`,
    )
    .get(before, ...params);
  return row ? sightingOf(row) : null;
}

const SIGHTINGS = `
  SELECT seen.id, seen.observed_at, seen.rating, seen.match_id, seen.source_packet, seen.sequence,
         seen.lobby_client_port, seen.lobby_server_port, seen.ingest_copy, self_won,
         (SELECT pseudonym FROM match_players JOIN players USING (uid)
          WHERE match_players.match_id = matches.match_id AND side = self_team) AS account
  FROM rating_observations AS seen LEFT JOIN matches USING (match_id)`;

interface SightingRow {
  observed_at: string | null;
  rating: number;
  match_id: SqlInteger | null;
  source_packet: number | null;
  sequence: SqlInteger | null;
  lobby_client_port: number | null;
  lobby_server_port: number | null;
  ingest_copy: 0 | 1;
  self_won: 0 | 1 | null;
  account: string | null;
}

function sightingOf(row: SightingRow): RatingSighting {
  const ports = [row.lobby_client_port, row.lobby_server_port];
  return {
    observedAt: row.observed_at,
    rating: row.rating,
    matchId: idText(row.match_id),
    frame: `${row.source_packet}|${row.sequence}`,
    fromPacket: row.source_packet !== null,
    connection: ports.includes(null) ? null : ports.join(),
    ofMatch: row.ingest_copy === 1,
    selfWon: flagOf(row.self_won),
    account: row.account,
  };
}
