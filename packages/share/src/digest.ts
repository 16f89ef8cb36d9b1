// Tells whether a match would be shared just as it was the last time, and how much of a bundle it takes.
import { sha256Hex } from '@orvane/base';
import { canonicalJson } from './canonical-json.ts';
import type { RankedMatchContribution } from './contribution.ts';

export interface ContributionMeasure {
  digest: string;
  /** In a bundle, with the comma that follows. */
  bytes: number;
}

export function measureContribution(contribution: RankedMatchContribution): ContributionMeasure {
  const text = canonicalJson(contribution);
  return { digest: digestOfText(text, contribution), bytes: Buffer.byteLength(text) + 1 };
}

/** From the contribution's canonical text, which takes its time to write. */
export function digestOfText(text: string, { clientBuild }: RankedMatchContribution): string {
  // The build that made it is no part of the digest: an update of the application changes no match.
  const build = `"clientBuild":${JSON.stringify(clientBuild)},`;
  const place = text.indexOf(build);
  return sha256Hex(text.slice(0, place) + text.slice(place + build.length));
}
