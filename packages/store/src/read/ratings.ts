// Every rating that was observed, in the order of time.
import type { RatingPoint, RatingSighting } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqliteDriver, SqlValue } from '../driver.ts';
import { flagOf } from './values.ts';

export function ratingTimeline({ driver }: StoreContext): RatingPoint[] {
  return driver
    .prepare<RatingPoint>(
      `SELECT observed_at AS observedAt, rating, CAST(match_id AS TEXT) AS matchId, source_packet AS sourcePacket, pseudonym
       FROM rating_observations LEFT JOIN players USING (uid) ORDER BY observed_at, id`,
    )
    .all();
}

/**
 * The stored ratings seen at `from` or later, but before `to`. Most ratings are stored twice: as seen in the lobby, and
 * with their match. Ratings without a time are left out.
 */
export function ratingSightings(
  { driver }: StoreContext,
  { from, to }: { from: string; to: string },
): RatingSighting[] {
  return readSightings(driver, 'observed_at >= ? AND observed_at < ? ORDER BY observed_at, id', from, to);
}

/** The newest rating stored before an instant. With an `account`, ratings of other known accounts are left out. */
export function ratingSightingBefore(
  { driver }: StoreContext,
  before: string,
  account: string | null,
): RatingSighting | null {
  const [newest = null] = readSightings(
    driver,
    `observed_at < ?1 AND (?2 IS NULL OR pseudonym IS NULL OR pseudonym = ?2)
     ORDER BY observed_at DESC, id DESC LIMIT 1`,
    before,
    account,
  );
  return newest;
}

function readSightings(driver: SqliteDriver, which: string, ...params: SqlValue[]): RatingSighting[] {
  return driver
    .prepare<Omit<RatingSighting, 'ofMatch' | 'selfWon'> & { isCopy: 0 | 1; won: 0 | 1 | null }>(
      `SELECT id, observed_at AS observedAt, rating, CAST(match_id AS TEXT) AS matchId, source_packet AS sourcePacket,
         CAST(sequence AS TEXT) AS sequence,
         sighting.lobby_client_port || ':' || sighting.lobby_server_port AS connection, pseudonym AS account,
         ingest_copy AS isCopy, self_won AS won
       FROM rating_observations AS sighting LEFT JOIN players USING (uid) LEFT JOIN matches USING (match_id)
       WHERE ${which}`,
    )
    .all(...params)
    .map(({ isCopy, won, ...sighting }) => ({ ...sighting, ofMatch: isCopy === 1, selfWon: flagOf(won) }));
}
