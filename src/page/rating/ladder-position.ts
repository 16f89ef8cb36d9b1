// Where a rating stands among the ranked tiers, and how far the next one is.
import type { TierMark } from '@orvane/shared';

export interface LadderPosition {
  current: TierMark;
  division: number | null;
  aboveFloor: number;
  next: TierMark | null;
  toNext: number | null;
  /**
   * Whether the next step is another division of the same tier or another tier. Null when there is none, or when a key
   * without a division leaves that open.
   */
  nextKind: 'division' | 'tier' | null;
}

/** A tier's name and division, from a key such as "grandMaster-5". */
export function tierParts({ key }: Pick<TierMark, 'key'>): { tier: string; division: number | null } {
  const [, tier, digits] = /^(.+)-(\d+)$/.exec(key) ?? [];
  return tier === undefined ? { tier: key, division: null } : { tier, division: Number(digits) };
}

/** Null if the tiers are unknown or the rating is no number. */
export function ladderPosition(rating: number, tiers: readonly TierMark[]): LadderPosition | null {
  if (!Number.isFinite(rating)) return null;
  const marks = tiers.toSorted((a, b) => a.scoreMin - b.scoreMin);
  // A rating below all tiers counts as the lowest tier.
  const place = Math.max(
    0,
    marks.findLastIndex((mark) => mark.scoreMin <= rating),
  );
  const current = marks[place];
  if (current === undefined) return null;
  const next = marks[place + 1] ?? null;
  return {
    current,
    division: tierParts(current).division,
    aboveFloor: rating - current.scoreMin,
    next,
    toNext: next && next.scoreMin - rating,
    nextKind: next && stepKind(current, next),
  };
}

function stepKind(from: TierMark, to: TierMark): 'division' | 'tier' | null {
  const [a, b] = [tierParts(from), tierParts(to)];
  if (a.division === null || b.division === null) return null;
  return a.tier === b.tier ? 'division' : 'tier';
}
