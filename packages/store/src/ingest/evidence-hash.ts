// The hash that knows a decode of the same evidence again, whatever file or capture it came from.
import { type DecodedMatch, hashJson } from '@orvane/engine';

export function evidenceHashOf(decoded: DecodedMatch): string {
  return hashJson({ ...decoded, source: null });
}
