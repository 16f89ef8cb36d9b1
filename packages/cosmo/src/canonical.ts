// The one text of a record, whatever the order of its keys: hashes are made of it, and facts are compared by it.
import { canonicalText } from '@orvane/base';

/** A bigint, which capture times and battle uids are, is written as text. */
export function canonicalJson(value: unknown): string {
  return canonicalText(value, (part) => `"${part}"`);
}
