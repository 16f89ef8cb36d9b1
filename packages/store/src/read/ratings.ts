// Every rating that was observed, in the order of time.
import type { RatingPoint } from '../../types.ts';
import type { StoreContext } from '../context.ts';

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
