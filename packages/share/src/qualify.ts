// Makes the contribution of a match, or tells why the match cannot be shared.
import { RANKED_TYPES, type ShareableMatch } from '@orvane/store';
import type { MatchDetail } from '@orvane/store/types';
import { contributionFromDetail, type RankedMatchContribution, unknownUnitFields } from './contribution.ts';
import { validateContribution } from './contribution-policy.ts';
import { type ContributionMeasure, measureContribution } from './digest.ts';
import type { SkipReason } from './share-error.ts';

export interface MatchReader {
  getMatch(matchId: string): MatchDetail | null;
}

/** Whether a match's contribution left before, and is still the same. */
export type Departure = 'never' | 'changed' | 'unchanged';

/** A match that can be shared. */
export interface Candidate extends ContributionMeasure {
  matchId: string;
  /** To the minute. */
  playedAt: string;
  selfRating: number | null;
  /** How far the local clock was ahead of the game server's, in milliseconds. */
  clockOffset: number;
  exported: Departure;
  uploaded: Departure;
}

export interface Skip {
  matchId: string;
  reason: SkipReason;
  /** What is wrong with an invalid one. */
  errors?: readonly string[];
}

/** What is known of a match before it is read whole. */
export type KnownMatch = Pick<ShareableMatch, 'matchId' | 'selfRating'>;

const CLOCK_SKEW_LIMIT_MS = 12 * 60 * 60 * 1000;
const NOT_RANKED_ISSUE = 'not_ranked';

export function judgeMatch(
  reader: MatchReader,
  match: KnownMatch,
  clientBuild: string | null,
): Candidate | Skip {
  const { matchId, selfRating } = match;
  const result = contributionOf(reader, match, clientBuild);
  if ('reason' in result) return { matchId, ...result };
  const { playedAt } = result;
  return {
    matchId,
    playedAt,
    ...measureContribution(result),
    selfRating,
    // The game's match ids carry the server's clock in their upper half.
    clockOffset: Date.parse(playedAt) - Number(BigInt(matchId) >> 32n) * 1000,
    exported: 'never',
    uploaded: 'never',
  };
}

/** The contributions of chosen matches as they are now; without those that can no longer be shared. */
export function* contributionsOf(
  reader: MatchReader,
  matches: Iterable<KnownMatch>,
  clientBuild: string | null,
): Generator<RankedMatchContribution, void> {
  for (const match of matches) {
    const result = contributionOf(reader, match, clientBuild);
    if (!('reason' in result)) yield result;
  }
}

function contributionOf(
  reader: MatchReader,
  { matchId, selfRating }: KnownMatch,
  clientBuild: string | null,
): RankedMatchContribution | Omit<Skip, 'matchId'> {
  const detail = reader.getMatch(matchId);
  if (detail === null) return { reason: 'not-found' };
  const reason = reasonAgainst(detail);
  if (reason !== null) return { reason };
  if (detail.holds.includes(NOT_RANKED_ISSUE)) return { reason: 'not-ranked' };
  if (detail.selfTeam === null) return { reason: 'unplaced' };
  const contribution = contributionFromDetail(detail, { selfRating, clientBuild });
  const unknown = unknownUnitFields(contribution);
  const errors = unknown.length > 0 ? unknown : validateContribution(contribution);
  return errors.length > 0 ? { reason: 'invalid', errors } : contribution;
}

/** What can be told without reading the match whole. Without a time, no match is too new. */
export function reasonAgainst(
  {
    status,
    conflict,
    mode,
    playedAt,
  }: Pick<MatchDetail, 'status' | 'conflict' | 'playedAt'> & { mode: string | null },
  now?: Date,
): SkipReason | null {
  if (status === 'unfinished' || status === 'held') return status;
  if (conflict) return 'conflict';
  if (!RANKED_TYPES.some((type) => type === mode)) return 'not-ranked';
  const start = playedAt === null ? Number.NaN : Date.parse(playedAt);
  if (Number.isNaN(start)) return 'no-play-time';
  return now && start - now.getTime() > CLOCK_SKEW_LIMIT_MS ? 'clock-skew' : null;
}
