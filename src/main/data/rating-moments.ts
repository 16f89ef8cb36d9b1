// Makes the player's ratings out of their stored sightings, and tells what a match did to the rating.
import { containingWeek } from '@orvane/store';
import type { RatingSighting } from '@orvane/store/types';
import type { RatingFacts } from '../catalog/decorate.ts';

/** A rating as the lobby showed it once. */
export interface RatingMoment {
  observedAt: string;
  rating: number;
  matchId: string | null;
}

/** A moment with what its sightings tell beside it. */
export interface SeenRating extends RatingMoment {
  fromPacket: boolean;
  connection: string | null;
  selfWon: boolean | null;
  account: string | null;
}

/** How far the two sightings of one rating can lie apart. */
export const SAME_RATING_MS = 3_600_000;

interface OpenMoment extends SeenRating {
  at: number;
  ofMatch: boolean;
}

/** The ratings behind a list of sightings in their order. The lobby's own sighting knows the time, a match's the match. */
export function ratingMoments(sightings: readonly RatingSighting[]): SeenRating[] {
  const moments: OpenMoment[] = [];
  const lastOf = new Map<string, OpenMoment[]>();
  for (const { frame, observedAt, ...sighting } of sightings) {
    if (observedAt === null) continue;
    const moment = { ...sighting, observedAt, at: Date.parse(observedAt) };
    const alike = lastOf.getOrInsertComputed(`${frame}|${sighting.rating}`, () => []);
    const same = alike.findLast((earlier) => isSame(earlier, moment));
    if (same) join(same, moment);
    else {
      alike.push(moment);
      moments.push(moment);
    }
  }
  return moments.sort((a, b) => a.at - b.at).map(({ at: _at, ofMatch: _ofMatch, ...moment }) => moment);
}

function isSame(a: OpenMoment, b: OpenMoment): boolean {
  const onOneConnection = a.connection === null || b.connection === null || a.connection === b.connection;
  return onOneConnection && Math.abs(a.at - b.at) <= SAME_RATING_MS;
}

function join(moment: OpenMoment, other: OpenMoment): void {
  if (moment.ofMatch && !other.ofMatch) {
    moment.at = other.at;
    moment.observedAt = other.observedAt;
    moment.ofMatch = false;
  }
  moment.connection ??= other.connection;
  if (moment.matchId === null) {
    moment.matchId = other.matchId;
    moment.selfWon = other.selfWon;
    moment.account = other.account;
  }
}

/** What a match did to the rating, by the moments of its player in the order of time. */
export function ratingFactsFor(
  moments: readonly RatingMoment[],
  matchId: string,
  playedAt: string | null,
  decided: boolean,
): RatingFacts {
  const [first = null, ...others] = moments.filter((moment) => moment.matchId === matchId);
  const last = others.at(-1);
  if (first && last) return factsOf(first.rating, last.rating, decided);
  const until = first?.observedAt ?? playedAt;
  if (until === null) return factsOf(null, null, false);
  // A lone rating is the one that the match began with, unless it was seen later.
  if (first && (playedAt === null || until <= playedAt)) return factsOf(first.rating, null, false);
  const before = moments.findLast((moment) => moment !== first && moment.observedAt <= until);
  if (!first || !before) return factsOf(before?.rating ?? null, null, false);
  // The game sets ratings anew between two weeks.
  const inOneWeek = containingWeek(before.observedAt) === containingWeek(first.observedAt);
  return factsOf(before.rating, first.rating, decided && inOneWeek);
}

function factsOf(before: number | null, after: number | null, decided: boolean): RatingFacts {
  const known = decided && before !== null && after !== null;
  return { selfRating: before, ratingDelta: known ? after - before : null };
}
