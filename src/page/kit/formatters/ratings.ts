// Ratings and Star Link levels: plain figures without grouping, as the game shows them.
import type { MatchSummaryView } from '@orvane/shared';
import { t } from '../messages.tsx';

export function formatRating(rating: number | null): string {
  return rating === null ? t('format.rating.none') : String(rating);
}

/** A rating before a match and after it. */
export function ratingAcross(before: number | null, delta: number | null): string {
  if (before === null) return t('format.rating.none');
  if (delta === null) return t('format.rating.goingIn', { rating: formatRating(before) });
  return t('format.rating.across', { before: formatRating(before), after: formatRating(before + delta) });
}

export interface OwnRating {
  rating: number | null;
  /** Whether the rating is the one after the match or the one the player went in with. */
  instant: 'unknown' | 'going-in' | 'after';
}

/** The player's own rating as a list of matches shows it. */
export function ownRating(match: Pick<MatchSummaryView, 'selfRating' | 'ratingDelta'>): OwnRating {
  const { selfRating, ratingDelta } = match;
  if (selfRating === null) return { rating: null, instant: 'unknown' };
  if (ratingDelta === null) return { rating: selfRating, instant: 'going-in' };
  return { rating: selfRating + ratingDelta, instant: 'after' };
}

export function formatStarLink(level: number | null): string {
  return level === null ? t('format.starLink.unknown') : t('format.starLink.level', { level: String(level) });
}
