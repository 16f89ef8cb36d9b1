// Coarse steps for the opponent's rating: the exact rating could tell who the opponent is.

/**
 * The lowest ratings of the game's ranked tiers. They do not come from the catalog: new game data with other tiers would
 * have matches shared anew.
 */
const OPPONENT_RATING_FLOORS = [
  0, 25, 50, 75, 100, 150, 200, 300, 400, 500, 650, 800, 1000, 1200, 1400, 1600, 1900, 2200, 2400, 2700, 3000,
  3200, 3500, 3800, 4000,
];

/** The lowest rating of the band. */
export function opponentRatingBand(rating: number | null): number | null {
  if (rating === null || !Number.isFinite(rating)) return null;
  return OPPONENT_RATING_FLOORS.findLast((floor) => floor <= rating) ?? 0;
}
