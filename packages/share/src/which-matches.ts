// Which matches can be shared: makes the contribution of one, or tells why there can be none.
import { serverTimeMs } from '@orvane/engine';
import { type MatchForSharing, RANKED_TYPES } from '@orvane/store';
import type { MatchDetail } from '@orvane/store/types';
import {
  contributionFromDetail,
  minuteOf,
  type RankedMatchContribution,
  unknownUnitFields,
} from './contribution.ts';
import { validateContribution } from './contribution-policy.ts';
import { type ContributionMeasure, measureContribution } from './digest.ts';
import type { SkipReason } from './share-error.ts';

export interface MatchReader {
  getMatch(matchId: string): MatchDetail | null;
}

/** Whether a match's contribution left before, and is still the same. */
type SharedBefore = 'never' | 'changed' | 'unchanged';

/** A match that can be shared. */
export interface ShareableMatch extends ContributionMeasure {
  matchId: string;
  /** To the minute. */
  playedAt: string;
  selfRating: number | null;
  /** How far the local clock was ahead of the game server's, in milliseconds. */
  clockOffset: number;
  exported: SharedBefore;
  uploaded: SharedBefore;
}

/** A match that is left out. Only an invalid one tells which it is, and what is wrong with it. */
export type Skip =
  | { reason: Exclude<SkipReason, 'invalid'> }
  | { reason: 'invalid'; matchId: string; errors: readonly string[] };

/** What comes of reading a match whole. */
export type Verdict = ContributionMeasure | Skip;

/** What is known of a match before it is read whole. */
type KnownMatch = Pick<MatchForSharing, 'matchId' | 'selfRating'>;

/** How far a match's time may be from the one that it should have. */
export const CLOCK_SKEW_LIMIT_MS = 12 * 60 * 60 * 1000;
const NOT_RANKED_ISSUE = 'not_ranked';

export function judgeMatch(reader: MatchReader, match: KnownMatch, clientBuild: string | null): Verdict {
  const result = contributionOf(reader, match, clientBuild);
  return 'reason' in result ? result : measureContribution(result);
}

export function shareableMatch(
  match: MatchForSharing,
  { digest, bytes }: ContributionMeasure,
): ShareableMatch {
  const { matchId, selfRating, exportedDigest, uploadedDigest } = match;
  const playedAt = minuteOf(Date.parse(match.playedAt!));
  const sharedBefore = (last: string | null): SharedBefore => {
    if (last === null) return 'never';
    return last === digest ? 'unchanged' : 'changed';
  };
  return {
    matchId,
    playedAt,
    digest,
    bytes,
    selfRating,
    clockOffset: Date.parse(playedAt) - serverTimeMs(matchId),
    exported: sharedBefore(exportedDigest),
    uploaded: sharedBefore(uploadedDigest),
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
): RankedMatchContribution | Skip {
  const detail = reader.getMatch(matchId);
  if (detail === null) return { reason: 'not-found' };
  // Asked again: the match may have changed since it was listed.
  const skip = skipOf(detail);
  if (skip !== null) return skip;
  // This hold dates from when the match was stored, when other modes may have been ranked than today.
  if (detail.holds.includes(NOT_RANKED_ISSUE)) return { reason: 'not-ranked' };
  if (detail.selfTeam === null) return { reason: 'unplaced' };
  const contribution = contributionFromDetail(detail, { selfRating, clientBuild });
  // Unknown fields come first, because their findings are plainer than those of the schema.
  const unknown = unknownUnitFields(contribution);
  const errors = unknown.length > 0 ? unknown : validateContribution(contribution);
  return errors.length > 0 ? { reason: 'invalid', matchId, errors } : contribution;
}

/** Judges a match without reading it whole. Without `now`, a match from the future is not refused. */
export function skipOf(
  { status, conflict, mode, playedAt }: Pick<MatchForSharing, 'status' | 'conflict' | 'mode' | 'playedAt'>,
  now?: Date,
): Skip | null {
  if (status === 'unfinished' || status === 'held') return { reason: status };
  if (conflict) return { reason: 'conflict' };
  if (!RANKED_TYPES.some((type) => type === mode)) return { reason: 'not-ranked' };
  const start = Date.parse(playedAt ?? '');
  if (Number.isNaN(start)) return { reason: 'no-play-time' };
  return now && start - now.getTime() > CLOCK_SKEW_LIMIT_MS ? { reason: 'clock-skew' } : null;
}
