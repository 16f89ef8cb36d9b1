// Decides what becomes of another copy of a stored match. The copy that saw more of the match and placed the
// collecting player more surely wins; nothing that saw less replaces a stored one.
import type { MatchStatus, SelfAttribution, SessionMatch, TeamName } from '@orvane/engine';
import { StoreError } from '../errors.ts';
import type { VisibilityHashes } from '../hashes.ts';
import { idOf } from '../ids.ts';

export type IngestDecision = 'duplicate' | 'updated' | 'conflict';

/** What the stored row tells. */
export interface PriorFacts {
  status: MatchStatus;
  contentHash: string | null;
  evidenceHash: string | null;
  selfTeam: TeamName | null;
  selfAttribution: SelfAttribution | null;
  frames: number;
  /** Null for rows written before it was kept. */
  matchFrames: number | null;
  hasSlice: boolean;
  sidesHash: string | null;
  sawEnd: boolean | null;
  captureWarnings: boolean;
  sliceIncomplete: boolean;
}

/** The incoming copy, and how well it saw the match. */
export interface IncomingProvenance {
  status: MatchStatus;
  contentHash: string;
  evidenceHash: string;
  selfTeam: TeamName | null;
  attribution: SelfAttribution | null;
  frames: number;
  matchFrames: number;
  /** How many of the frames are the player's own verify requests, which a placement adds. */
  verifyFrames: number;
  sliceIncomplete: boolean;
  captureWarnings: boolean;
  hasSlice: boolean;
  swappedContentHash: string;
  /** Known for a copy that missed something and differs from the stored one. */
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

export function decide(prior: PriorFacts, incoming: IncomingProvenance): IngestDecision {
  const isComplete = incoming.status === 'complete';
  const isPlaced = incoming.selfTeam !== null;
  const isSame = incoming.evidenceHash === prior.evidenceHash || incoming.contentHash === prior.contentHash;

  if (prior.status === 'complete') {
    if (isComplete && isPlaced && prior.selfTeam === null) {
      return placementReplaces(prior, incoming) ? 'updated' : 'duplicate';
    }
    if (provenanceUpgrade(prior, incoming) || qualityUpgrade(prior, incoming)) return 'updated';
    if (isSame) return 'duplicate';
    if (!(isComplete && isPlaced) && seenDifferently(prior, incoming)) return 'duplicate';
    return 'conflict';
  }

  if (isComplete || prior.contentHash === null) return 'updated';
  return isSame || seenDifferently(prior, incoming) ? 'duplicate' : 'conflict';
}

/** Whether a placed copy may replace an unplaced one. */
function placementReplaces(prior: PriorFacts, incoming: IncomingProvenance): boolean {
  if (incoming.sliceIncomplete && prior.hasSlice) return false;
  return holdsNoLess(prior, incoming, 'placement');
}

/** Whether the incoming copy placed the player more surely, on the same side or on the other one. */
export function provenanceUpgrade(
  prior: PriorFacts,
  incoming: IncomingProvenance,
): 'same-core' | 'perspective-swap' | null {
  if (prior.status !== 'complete' || incoming.status !== 'complete') return null;
  if (incoming.sliceIncomplete || (prior.hasSlice && !incoming.hasSlice)) return null;
  if (!holdsNoLess(prior, incoming, 'attribution')) return null;
  if (attributionRank(incoming.attribution) <= attributionRank(prior.selfAttribution)) return null;
  if (incoming.contentHash === prior.contentHash) return 'same-core';
  const corrects = prior.selfAttribution === 'known-uid' && incoming.attribution === 'verify';
  return corrects && incoming.swappedContentHash === prior.contentHash ? 'perspective-swap' : null;
}

/** Whether the incoming copy is the same match from a better capture. */
export function qualityUpgrade(prior: PriorFacts, incoming: IncomingProvenance): boolean {
  if (incoming.contentHash !== prior.contentHash) return false;
  if (prior.status !== 'complete' || incoming.status !== 'complete') return false;
  if (!prior.hasSlice || !incoming.hasSlice) return false;
  if (incoming.captureWarnings || incoming.sliceIncomplete) return false;
  if (attributionRank(incoming.attribution) !== attributionRank(prior.selfAttribution)) return false;
  return prior.sliceIncomplete
    ? holdsNoLess(prior, incoming, 'placement')
    : prior.captureWarnings && holdsMore(prior, incoming);
}

/**
 * Whether the incoming copy holds no fewer frames. Where only the total is known, a copy that placed the player
 * by its verify requests must not count those.
 */
function holdsNoLess(
  prior: PriorFacts,
  { frames, matchFrames, verifyFrames }: IncomingProvenance,
  rule: 'placement' | 'attribution',
): boolean {
  if (prior.matchFrames !== null) return matchFrames >= prior.matchFrames;
  return (rule === 'placement' ? frames : frames - verifyFrames) >= prior.frames;
}

function holdsMore(prior: PriorFacts, { frames, matchFrames }: IncomingProvenance): boolean {
  return prior.matchFrames === null ? frames > prior.frames : matchFrames > prior.matchFrames;
}

/** Whether the incoming copy, which missed something, could have had the stored core. */
function seenDifferently(prior: PriorFacts, { visibilityHashes }: IncomingProvenance): boolean {
  if (prior.contentHash === null || visibilityHashes === null) return false;
  return prior.selfTeam === null
    ? prior.sidesHash !== null && visibilityHashes.sides.includes(prior.sidesHash)
    : visibilityHashes.core.includes(prior.contentHash);
}

/** Whether a copy saw the battle end; null when a held one does not tell. */
export function sawEndOf(status: MatchStatus, endedAt?: string | null): boolean | null {
  if (status === 'complete') return true;
  if (status === 'unfinished') return false;
  return endedAt === undefined ? null : endedAt !== null;
}

/** How a side was found. Rows older than the rule had only verify requests to go by. */
export function attributionOf(team: TeamName | null, rule: string | null): SelfAttribution | null {
  if (team === null) return null;
  return rule === 'known-uid' ? 'known-uid' : 'verify';
}

function attributionRank(attribution: SelfAttribution | null): number {
  return attribution === 'verify' ? 2 : attribution === 'known-uid' ? 1 : 0;
}
