// Decides what happens when another copy of a stored match arrives. The copy that saw more of the match, or is surer
// which side is the player's, wins.
import { integer } from '@orvane/base';
import type { MatchStatus, SelfAttribution, SessionMatch, TeamName } from '@orvane/engine';
import { member } from '../document-values.ts';
import { StoreError } from '../errors.ts';
import type { VisibilityHashes } from '../hashes.ts';
import { idOf } from '../ids.ts';

export type IngestDecision = 'duplicate' | 'updated' | 'conflict';

/** What is known of the stored copy. */
export interface PriorFacts {
  status: MatchStatus;
  contentHash: string | null;
  evidenceHash: string | null;
  selfTeam: TeamName | null;
  selfAttribution: SelfAttribution | null;
  frames: number;
  /** Null in rows that are older than this column. */
  matchFrames: number | null;
  hasSlice: boolean;
  sidesHash: string | null;
  sawEnd: boolean | null;
  captureWarnings: boolean;
  sliceIncomplete: boolean;
}

/** How well the incoming copy saw the match. */
export interface IncomingProvenance {
  attribution: SelfAttribution | null;
  frames: number;
  matchFrames: number;
  /** How many of `frames` are verify requests of the player. Only a copy that was placed by them has any. */
  verifyFrames: number | null;
  sliceIncomplete: boolean;
  /** Also true without a record: then nothing tells whether there were warnings. */
  captureWarnings: boolean;
  hasSlice: boolean;
  swappedContentHash: string | null;
  /** Only worked out for a copy that missed something and differs from the stored one. */
  visibilityHashes: VisibilityHashes | null;
}

export function requireMatchId({ matchId }: Pick<SessionMatch, 'matchId'>): bigint {
  if (matchId === null) {
    throw new StoreError(
      'SessionMatch.matchId is null; a match that never reached the battle start is not stored',
    );
  }
  if (!/^[0-9]+$/.test(matchId)) {
    throw new StoreError(`SessionMatch.matchId must be a decimal string, got ${JSON.stringify(matchId)}`);
  }
  const id = idOf(matchId);
  if (id === null) {
    throw new StoreError(`SessionMatch.matchId ${matchId} is outside SQLite's signed 64-bit INTEGER range`);
  }
  return id;
}

/** Compares an incoming copy with the stored one. `provenance` says how well the copy saw the match. */
export function decide(
  prior: PriorFacts,
  incomingStatus: MatchStatus,
  contentHash: string | null,
  evidenceHash: string | null,
  incomingSelfTeam: TeamName | null,
  provenance: IncomingProvenance,
): IngestDecision {
  // A copy without a record has nothing to compare or to add.
  if (contentHash === null) return 'duplicate';
  const complete = incomingStatus === 'complete';
  const placed = incomingSelfTeam !== null;
  if (prior.status === 'complete') {
    if (complete && placed && prior.selfTeam === null) {
      return placementReplaces(prior, provenance) ? 'updated' : 'duplicate';
    }
    if (provenanceUpgrade(prior, incomingStatus, contentHash, provenance)) return 'updated';
    if (qualityUpgrade(prior, incomingStatus, contentHash, provenance)) return 'updated';
  } else if (complete || prior.contentHash === null) {
    return 'updated';
  }

  const sameMatch =
    (evidenceHash !== null && evidenceHash === prior.evidenceHash) || contentHash === prior.contentHash;
  const missedSomething = !complete || !placed;
  const isExplained = missedSomething && seenDifferently(prior, provenance);
  return sameMatch || isExplained ? 'duplicate' : 'conflict';
}

/** Whether a placed copy may replace an unplaced one. */
function placementReplaces(prior: PriorFacts, provenance: IncomingProvenance): boolean {
  if (provenance.sliceIncomplete && prior.hasSlice) return false;
  return holdsNoLess(prior, provenance, 'placement');
}

/**
 * Whether the incoming copy is surer which side is the player's: the stored one ("same-core") or the other one
 * ("perspective-swap").
 */
export function provenanceUpgrade(
  prior: PriorFacts,
  incomingStatus: MatchStatus,
  contentHash: string | null,
  provenance: IncomingProvenance,
): 'same-core' | 'perspective-swap' | null {
  const { attribution, sliceIncomplete, hasSlice, swappedContentHash } = provenance;
  if (contentHash === null || prior.status !== 'complete' || incomingStatus !== 'complete') return null;
  if (sliceIncomplete || (prior.hasSlice && !hasSlice)) return null;
  if (!holdsNoLess(prior, provenance, 'attribution')) return null;
  if (attributionRank(attribution) <= attributionRank(prior.selfAttribution)) return null;
  if (contentHash === prior.contentHash) return 'same-core';
  const corrects = prior.selfAttribution === 'known-uid' && attribution === 'verify';
  return corrects && swappedContentHash === prior.contentHash ? 'perspective-swap' : null;
}

/** Whether the incoming copy is the same match from a better capture. */
export function qualityUpgrade(
  prior: PriorFacts,
  incomingStatus: MatchStatus,
  contentHash: string | null,
  provenance: IncomingProvenance,
): boolean {
  const { attribution, captureWarnings, sliceIncomplete, hasSlice } = provenance;
  if (contentHash === null || contentHash !== prior.contentHash) return false;
  if (prior.status !== 'complete' || incomingStatus !== 'complete') return false;
  // A match that lacks its slice is no case for this function: `takeSlice` gives it one.
  if (!prior.hasSlice || !hasSlice || captureWarnings || sliceIncomplete) return false;
  if (attributionRank(attribution) !== attributionRank(prior.selfAttribution)) return false;
  return prior.sliceIncomplete
    ? holdsNoLess(prior, provenance, 'placement')
    : prior.captureWarnings && holdsMore(prior, provenance);
}

/**
 * Whether the incoming copy holds no fewer frames. Old rows have only the total of all frames. Against these,
 * 'attribution' leaves out the incoming copy's verify requests, since the stored copy has none. 'placement' counts
 * them: the stored copy has as many, or it is unplaced and counts in no statistics anyway.
 */
function holdsNoLess(
  prior: PriorFacts,
  provenance: IncomingProvenance,
  rule: 'placement' | 'attribution',
): boolean {
  const { frames, matchFrames, verifyFrames } = provenance;
  if (prior.matchFrames !== null) return matchFrames >= prior.matchFrames;
  if (rule === 'placement') return frames >= prior.frames;
  return verifyFrames !== null && frames - verifyFrames >= prior.frames;
}

function holdsMore(prior: PriorFacts, { frames, matchFrames }: IncomingProvenance): boolean {
  return prior.matchFrames === null ? frames > prior.frames : matchFrames > prior.matchFrames;
}

/** Whether the two copies differ only in what one of them did not see. */
function seenDifferently(prior: PriorFacts, { visibilityHashes }: IncomingProvenance): boolean {
  if (prior.contentHash === null || visibilityHashes === null) return false;
  return prior.selfTeam === null
    ? prior.sidesHash !== null && visibilityHashes.sides.includes(prior.sidesHash)
    : visibilityHashes.core.includes(prior.contentHash);
}

/** The number of the player's verify requests (packet 1687) in a decoded match; null when it is not known. */
export function verifyFramesOf(decoded: unknown): number | null {
  const counts = member(member(decoded, 'capture'), 'packet_counts');
  const count = member(counts, '1687');
  return count === undefined ? 0 : integer(count);
}

/** Whether a copy saw the end of the battle; null for a held copy whose `endedAt` is not given. */
export function sawEndOf(status: unknown, endedAt?: string | null): boolean | null {
  if (status === 'complete') return true;
  if (status === 'unfinished') return false;
  return endedAt === undefined ? null : endedAt !== null;
}

/** How the player's side was found. Old rows do not say, but at their time only verify requests could tell. */
export function attributionOf(team: TeamName | null, rule: string | null): SelfAttribution | null {
  if (team === null) return null;
  return rule === 'known-uid' ? 'known-uid' : 'verify';
}

function attributionRank(attribution: SelfAttribution | null): number {
  return attribution === 'verify' ? 2 : attribution === 'known-uid' ? 1 : 0;
}
