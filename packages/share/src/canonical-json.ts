// The one text of a shared record: whoever has the same data signs and digests the same bytes.
import { canonicalText } from '@orvane/base';
import { ShareError } from './share-error.ts';

export function canonicalJson(value: unknown): string {
  return canonicalText(value, (part, at) => {
    throw new ShareError(`${at}: ${refusalOf(part)}`);
  });
}

export function canonicalBytes(value: unknown): Uint8Array {
  return Buffer.from(canonicalJson(value));
}

function refusalOf(value: unknown): string {
  switch (typeof value) {
    case 'number':
      return 'non-finite numbers cannot be canonicalised';
    case 'bigint':
      return 'bigint values cannot be canonicalised; ids travel as decimal strings';
    case 'object':
      return 'only plain objects can be canonicalised';
    default:
      return `${typeof value} values cannot be canonicalised`;
  }
}
