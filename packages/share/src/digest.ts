// Measures a contribution: a digest that shows whether it has changed, and its size in a bundle.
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

/** `text` is the contribution's canonical text. A caller has it already, and writing it takes time. */
export function digestOfText(text: string, { clientBuild }: RankedMatchContribution): string {
  // The build that made it is no part of the digest: an update of the application changes no match.
  return sha256Hex(text.replace(`"clientBuild":${JSON.stringify(clientBuild)},`, ''));
}
