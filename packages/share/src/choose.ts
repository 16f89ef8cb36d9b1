// Decides which stored matches can be shared, and why the others cannot. What was decided is kept until a match changes.
import { RANKED_TYPES, type ShareableMatch } from '@orvane/store';
import type { MatchDetail } from '@orvane/store/types';
import { contributionFromDetail, type RankedMatchContribution, unknownUnitFields } from './contribution.ts';
import { validateContribution } from './contribution-policy.ts';
import { type ContributionMeasure, measureContribution } from './digest.ts';
import type { SkipReason } from './share-error.ts';

/** The stored matches, as a store gives them. */
export interface ContributionSource {
  /** All of them from the newest back, some at a time. */
  shareableMatches(): Generator<ShareableMatch[], void>;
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

export interface Choice {
  /** In the order in which they stand in a bundle. */
  candidates: Candidate[];
  skipped: Skip[];
}

export interface ChoiceOptions {
  now: Date;
  /** Passes over matches whose time is far from the game server's. */
  serverClock: boolean;
}

/** What is kept of a match: it holds as long as the match has this stamp. */
interface Verdict {
  stamp: string;
  outcome: Candidate | Skip;
}

type Facts = Pick<ShareableMatch, 'playedAt' | 'status' | 'conflict' | 'mode'>;

const CLOCK_SKEW_LIMIT_MS = 12 * 60 * 60 * 1000;
const NOT_RANKED_ISSUE = 'not_ranked';

export class ContributionChooser {
  readonly #source: ContributionSource;
  readonly #clientBuild: string | null;
  readonly #verdicts = new Map<string, Verdict>();

  /** `clientBuild` names the program in every contribution. */
  constructor(source: ContributionSource, clientBuild: string | null) {
    this.#source = source;
    this.#clientBuild = clientBuild;
  }

  /** Works in short steps. Two that work at the same time share what they find out. */
  *choose({ now, serverClock }: ChoiceOptions): Generator<void, Choice> {
    const candidates: Candidate[] = [];
    const skipped: Skip[] = [];
    const seen = new Set<string>();
    for (const page of this.#source.shareableMatches()) {
      for (const match of page) {
        const { matchId } = match;
        seen.add(matchId);
        const reason = reasonAgainst(match, now);
        if (reason !== null) {
          skipped.push({ matchId, reason });
          continue;
        }
        const known = this.#verdicts.get(matchId);
        const outcome = known?.stamp === match.stamp ? known.outcome : this.#judge(match);
        if ('reason' in outcome) skipped.push(outcome);
        else candidates.push(withDepartures(outcome, match));
        if (outcome !== known?.outcome) yield;
      }
      yield;
    }
    for (const matchId of this.#verdicts.keys()) if (!seen.has(matchId)) this.#verdicts.delete(matchId);
    yield;
    const outliers = serverClock ? serverClockOutliers(candidates) : new Set<Candidate>();
    for (const { matchId } of outliers) skipped.push({ matchId, reason: 'clock-skew' });
    yield;
    const chosen = outliers.size === 0 ? candidates : candidates.filter((match) => !outliers.has(match));
    // They came newest first: turned round, they are all but sorted.
    return { candidates: chosen.reverse().sort(compareContributions), skipped };
  }

  /** The contributions of chosen matches as they are now; without those that can no longer be shared. */
  *contributions(candidates: Iterable<Candidate>): Generator<RankedMatchContribution, void> {
    for (const { matchId, selfRating } of candidates) {
      const detail = this.#source.getMatch(matchId);
      const result = detail && this.#contributionOf(detail, selfRating);
      if (result !== null && 'contribution' in result) yield result.contribution;
    }
  }

  #judge(match: ShareableMatch): Candidate | Skip {
    const { matchId, selfRating, stamp } = match;
    const detail = this.#source.getMatch(matchId);
    if (detail === null) return { matchId, reason: 'not-found' };
    const result = this.#contributionOf(detail, selfRating);
    const outcome =
      'contribution' in result ? candidateOf(result.contribution, selfRating) : { matchId, ...result };
    this.#verdicts.set(matchId, { stamp, outcome });
    return outcome;
  }

  #contributionOf(
    detail: MatchDetail,
    selfRating: number | null,
  ): { contribution: RankedMatchContribution } | Omit<Skip, 'matchId'> {
    const reason = reasonAgainst(detail);
    if (reason !== null) return { reason };
    if (detail.holds.includes(NOT_RANKED_ISSUE)) return { reason: 'not-ranked' };
    if (detail.selfTeam === null) return { reason: 'unplaced' };
    const contribution = contributionFromDetail(detail, { selfRating, clientBuild: this.#clientBuild });
    const unknown = unknownUnitFields(contribution);
    const errors = unknown.length > 0 ? unknown : validateContribution(contribution);
    return errors.length > 0 ? { reason: 'invalid', errors } : { contribution };
  }
}

/** What can be told without reading the match whole. Without a time, no match is too new. */
function reasonAgainst(
  { status, conflict, mode, playedAt }: Facts | MatchDetail,
  now?: Date,
): SkipReason | null {
  if (status === 'unfinished' || status === 'held') return status;
  if (conflict) return 'conflict';
  if (!RANKED_TYPES.some((type) => type === mode)) return 'not-ranked';
  const start = playedAt === null ? Number.NaN : Date.parse(playedAt);
  if (Number.isNaN(start)) return 'no-play-time';
  return now && start - now.getTime() > CLOCK_SKEW_LIMIT_MS ? 'clock-skew' : null;
}

function candidateOf(contribution: RankedMatchContribution, selfRating: number | null): Candidate {
  const { matchId, playedAt } = contribution;
  return {
    matchId,
    playedAt,
    ...measureContribution(contribution),
    selfRating,
    // The game's match ids carry the server's clock in their upper half.
    clockOffset: Date.parse(playedAt) - Number(BigInt(matchId) >> 32n) * 1000,
    exported: 'never',
    uploaded: 'never',
  };
}

function withDepartures(candidate: Candidate, match: ShareableMatch): Candidate {
  const departure = (last: string | null): Departure => {
    if (last === null) return 'never';
    return last === candidate.digest ? 'unchanged' : 'changed';
  };
  candidate.exported = departure(match.exportedDigest);
  candidate.uploaded = departure(match.uploadedDigest);
  return candidate;
}

/** Those whose clock was far off, as long as most others agree. */
export function serverClockOutliers<Match extends { clockOffset: number }>(
  matches: readonly Match[],
): Set<Match> {
  const offsets = Float64Array.from(matches, ({ clockOffset }) => clockOffset).sort();
  const usual = offsets[Math.floor((offsets.length - 1) / 2)] ?? 0;
  const outliers = matches.filter(({ clockOffset }) => Math.abs(clockOffset - usual) > CLOCK_SKEW_LIMIT_MS);
  return new Set(outliers.length * 2 < matches.length ? outliers : []);
}

type Placed = Pick<Candidate, 'playedAt' | 'matchId'>;

/** By the minute, then by the number of the match. */
export function compareContributions(a: Placed, b: Placed): number {
  if (a.playedAt !== b.playedAt) return a.playedAt < b.playedAt ? -1 : 1;
  return compareIds(a.matchId, b.matchId);
}

/** Decimal texts by their value. */
export function compareIds(a: string, b: string): number {
  if (a.length !== b.length) return a.length - b.length;
  return a < b ? -1 : a > b ? 1 : 0;
}
