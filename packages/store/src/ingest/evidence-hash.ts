// A hash that is the same whenever the same packets are decoded, whatever file or capture they came from.
import { type DecodedMatch, hashJson } from '@orvane/engine';

export function evidenceHashOf(decoded: DecodedMatch): string {
  return hashJson({ ...decoded, source: null });
}
