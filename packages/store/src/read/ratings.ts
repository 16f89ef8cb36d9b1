// Every rating that was observed, in the order of time.
import type { RatingPoint } from '../../types.ts';
import type { StoreContext } from '../context.ts';
import type { SqlInteger } from '../driver.ts';
import { idText } from '../ids.ts';

export function ratingTimeline({ driver }: StoreContext): RatingPoint[] {
  return driver
    .prepare<{
      observed_at: string | null;
      rating: number;
      match_id: SqlInteger | null;
      source_packet: number | null;
      pseudonym: string | null;
    }>(
      `SELECT observed_at, rating, match_id, source_packet, pseudonym
       FROM rating_observations LEFT JOIN players USING (uid)
       ORDER BY observed_at, id`,
    )
    .all()
    .map((row) => ({
      observedAt: row.observed_at,
      rating: row.rating,
      matchId: idText(row.match_id),
      sourcePacket: row.source_packet,
      pseudonym: row.pseudonym,
    }));
}
