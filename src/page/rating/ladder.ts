// Chooses the account whose rating is shown, as several accounts may have played on this computer.
import type { RatingPoint, RatingTimeline } from '@orvane/shared';
import { t } from '../kit/messages.tsx';

interface Ladder {
  points: readonly RatingPoint[];
  /** How many points belong to other accounts. `unattributed` counts those whose account is unknown. */
  others: number;
  unattributed: number;
}

/** The rating points of the account that has the newest point. */
export function ladderOf({ points, account = null }: RatingTimeline): Ladder {
  if (account === null) return { points, others: 0, unattributed: 0 };
  const shown = points.filter((point) => point.account === account);
  const unattributed = points.filter(({ account }) => account == null).length;
  return { points: shown, unattributed, others: points.length - shown.length - unattributed };
}

export function ladderNote(timeline: RatingTimeline, { others, unattributed }: Ladder): string | null {
  if (timeline.account === null && timeline.points.some(({ account }) => account != null))
    return t('rating.ladder.unsure');
  if (others > 0 && unattributed > 0) return t('rating.ladder.both', { others, unknown: unattributed });
  if (others > 0) return t('rating.ladder.others', { others });
  return unattributed > 0 ? t('rating.ladder.unknown', { unknown: unattributed }) : null;
}

interface LadderRecord {
  wins: number;
  losses: number;
  undecided: number;
}

/** Wins and losses. A match with several points counts once, by its last point. */
export function ladderRecord(points: readonly RatingPoint[]): LadderRecord {
  const verdicts = new Map<string, boolean | null>();
  for (const { matchId, selfWon } of points) if (matchId !== null) verdicts.set(matchId, selfWon);
  const count = (verdict: boolean | null) => [...verdicts.values()].filter((won) => won === verdict).length;
  return { wins: count(true), losses: count(false), undecided: count(null) };
}
