// Makes the player's ratings out of their stored sightings, and tells what a match did to the rating.
import { textAsc } from '@orvane/stats';
import { containingWeek } from '@orvane/store';
import type { RatingSighting } from '@orvane/store/types';
import type { RatingFacts } from '../catalog/decorate.ts';

/** A rating as the lobby showed it once. */
export interface RatingMoment {
  observedAt: string;
  rating: number;
  matchId: string | null;
  /**
   * The lobby connection that showed it; null when nobody knows what was played on it since the moment before. Sample
   * data, which misses nothing, names none.
   */
  connection?: string | null;
}

/** How far the two sightings of one rating can lie apart. */
export const SAME_RATING_MS = 3_600_000;

/** Joins the sightings of one rating. They are added in the order of time, and may be changed. */
export class RatingMoments {
  readonly #moments: RatingSighting[] = [];
  /** Those of the last hour: another sighting can belong to no other. */
  readonly #latest: { at: number; moment: RatingSighting }[] = [];

  add(sightings: readonly RatingSighting[]): this {
    for (const sighting of sightings) {
      const at = Date.parse(sighting.observedAt);
      const isNear = (earlier: { at: number }) => at - earlier.at <= SAME_RATING_MS;
      while (this.#latest.length > 0 && !isNear(this.#latest[0]!)) this.#latest.shift();
      const same = this.#latest.findLast(
        (earlier) => isNear(earlier) && isSameRating(earlier.moment, sighting),
      );
      if (same) {
        join(same.moment, sighting);
        same.at = Date.parse(same.moment.observedAt);
        continue;
      }
      this.#latest.push({ at, moment: sighting });
      this.#moments.push(sighting);
    }
    return this;
  }

  /** One sighting for each rating: with the lobby's time, and the match that any of them names. */
  inOrder(): readonly RatingSighting[] {
    return this.#moments.sort((a, b) => textAsc(a.observedAt, b.observedAt));
  }
}

function isSameRating(a: RatingSighting, b: RatingSighting): boolean {
  return (
    a.rating === b.rating &&
    a.sequence === b.sequence &&
    a.sourcePacket === b.sourcePacket &&
    (a.connection === null || b.connection === null || a.connection === b.connection)
  );
}

function join(moment: RatingSighting, other: RatingSighting): void {
  if (moment.ofMatch && !other.ofMatch) {
    moment.observedAt = other.observedAt;
    moment.ofMatch = false;
  }
  moment.connection ??= other.connection;
  moment.account ??= other.account;
  if (moment.matchId === null) {
    moment.matchId = other.matchId;
    moment.selfWon = other.selfWon;
  }
}

/**
 * What a match did to the rating, by the moments of its player in the order of time. `matchBefore` gives the start of
 * the newest match before an instant.
 */
export function ratingFactsFor(
  moments: readonly RatingMoment[],
  matchId: string,
  playedAt: string | null,
  decided: boolean,
  matchBefore: (instant: string) => string | null = () => null,
): RatingFacts {
  const [first = null, ...others] = moments.filter((moment) => moment.matchId === matchId);
  const last = others.pop();
  if (first && last) {
    // Who quits the game at the result looks at no new rating.
    if (last.observedAt < (playedAt ?? '')) return factsOf(last.rating, null, false);
    // The first can be from before another match, which the capture missed.
    const before = others.findLast(({ observedAt }) => observedAt <= (playedAt ?? '')) ?? first;
    return factsOf(before.rating, last.rating, decided);
  }
  const until = first?.observedAt ?? playedAt;
  if (until === null) return factsOf(null, null, false);
  // A lone rating is the one that the match began with, unless it was seen later.
  if (first && (playedAt === null || until <= playedAt)) return factsOf(first.rating, null, false);
  const before = moments.findLast((moment) => moment !== first && moment.observedAt <= until);
  if (!first || !before) return factsOf(before?.rating ?? null, null, false);
  // The game sets ratings anew between two weeks, and whoever logged in again may have played meanwhile.
  const isOneStretch =
    containingWeek(before.observedAt) === containingWeek(first.observedAt) &&
    first.connection !== null &&
    before.connection === first.connection;
  const known = decided && isOneStretch && (matchBefore(playedAt ?? until) ?? '') <= before.observedAt;
  return factsOf(before.rating, first.rating, known);
}

function factsOf(before: number | null, after: number | null, decided: boolean): RatingFacts {
  const known = decided && before !== null && after !== null;
  return { selfRating: before, ratingDelta: known ? after - before : null };
}
