// Which uids are the collecting player's own.
import { inOrder, rememberedUids } from '../attribution.ts';
import type { StoreContext } from '../context.ts';
import { WeekReading } from './week-readings.ts';

/**
 * The collecting player's uids in a week's matches. A match that was placed by a known uid is left out: it proves
 * nothing new.
 */
const VERIFIED = new WeekReading((driver, weekOf) =>
  driver
    .prepare<{ uid: string }>(
      `SELECT DISTINCT CAST(uid AS TEXT) AS uid FROM matches CROSS JOIN match_players USING (match_id)
       WHERE week_of IS ? AND self_attribution IS NOT 'known-uid' AND side = self_team AND uid IS NOT NULL`,
    )
    .all(weekOf)
    .map(({ uid }) => uid),
);

/** The uids proven by a verify request, in numeric order. */
export function knownSelfUids(context: StoreContext): string[] {
  const verified = VERIFIED.ofAll(context.driver).flatMap(({ facts }) => facts);
  return inOrder([...verified, ...rememberedUids(context)]);
}
