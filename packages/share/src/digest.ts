// Tells whether a match would be shared just as it was the last time, and how much of a bundle it takes.
import { sha256Hex } from '@orvane/stats/canonical-json';
import { canonicalBytes } from './canonical.ts';
import type { RankedMatchContribution } from './contribution.ts';

export interface ContributionMeasure {
  digest: string;
  /** In a bundle, with the comma that follows. */
  bytes: number;
}

export function measureContribution(contribution: RankedMatchContribution): ContributionMeasure {
  // The build that made it is no part of the digest: an update of the application changes no match.
  const { clientBuild, ...match } = contribution;
  const text = canonicalBytes(match);
  // The braces stand for two commas: the one behind this member, and the one behind the contribution.
  const rest = Buffer.byteLength(JSON.stringify({ clientBuild }));
  return { digest: sha256Hex(text), bytes: text.length + rest };
}

export function contributionDigest(contribution: RankedMatchContribution): string {
  return measureContribution(contribution).digest;
}
