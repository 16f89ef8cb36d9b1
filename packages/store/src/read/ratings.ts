// Every rating that was observed, in the order of time.
import type { RatingPoint, RatingSighting } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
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

/** Where a reading of all sightings goes on. */
type Place = [observedAt: string, id: SqlInteger];

const PAGE = 2_000;

/**
 * The sightings of a span of time as they are stored, page by page: most ratings stand there twice, once more for the
 * match that they belong to. What has no time is left out.
 */
export function* ratingSightings(
  { driver }: StoreContext,
  { from, to }: { from: string; to: string },
): Generator<RatingSighting[], void> {
  const select = driver.prepare<SightingRow>(
    `${SIGHTINGS} WHERE (observed_at, id) > (?, ?) AND observed_at <= ? ORDER BY observed_at, id LIMIT ${PAGE}`,
  );
  for (let place: Place = [from, 0]; ; ) {
    const rows = select.all(...place, to);
    yield rows.map(sightingOf);
    const last = rows[PAGE - 1];
    if (!last) return;
    place = [last.observed_at, last.id];
  }
}

/** The newest sighting before an instant; of one account, or of one that is not known, when an account is given. */
export function ratingSightingBefore(
  { driver }: StoreContext,
  before: string,
  account: string | null,
): RatingSighting | null {
  const ofAccount = account === null ? '' : 'AND (pseudonym IS NULL OR pseudonym = ?)';
  const row = driver
    .prepare<SightingRow>(
      `${SIGHTINGS} WHERE observed_at < ? ${ofAccount} ORDER BY observed_at DESC, id DESC LIMIT 1`,
    )
    .get(before, ...(account === null ? [] : [account]));
  return row ? sightingOf(row) : null;
}

const SIGHTINGS = `
  SELECT id, observed_at, rating, match_id, source_packet, sequence, ingest_copy, pseudonym,
         sighting.lobby_client_port, sighting.lobby_server_port, self_won
  FROM rating_observations AS sighting LEFT JOIN players USING (uid) LEFT JOIN matches USING (match_id)`;

interface SightingRow {
  id: SqlInteger;
  observed_at: string;
  rating: number;
  match_id: SqlInteger | null;
  source_packet: number | null;
  sequence: SqlInteger | null;
  ingest_copy: 0 | 1;
  pseudonym: string | null;
  lobby_client_port: number | null;
  lobby_server_port: number | null;
  self_won: 0 | 1 | null;
}

function sightingOf(row: SightingRow): RatingSighting {
  const { lobby_client_port: clientPort, lobby_server_port: serverPort } = row;
  return {
    observedAt: row.observed_at,
    rating: row.rating,
    matchId: idText(row.match_id),
    sourcePacket: row.source_packet,
    sequence: idText(row.sequence),
    connection: clientPort === null || serverPort === null ? null : `${clientPort}:${serverPort}`,
    ofMatch: row.ingest_copy === 1,
    selfWon: flagOf(row.self_won),
    account: row.pseudonym,
  };
}
