// Words what went wrong with sharing for the player.
import { errorMessage } from '@orvane/base';
import { type LeftOut, ShareError } from '@orvane/share';
import { CodedError, type CodedMessage, coded } from '@orvane/shared';
import { knownTrouble } from '../words/record-trouble.ts';

export function shareFailure(cause: unknown): CodedMessage {
  if (cause instanceof CodedError) return cause.coded;
  const worded = cause instanceof ShareError ? wordShareError(cause) : null;
  return worded ?? knownTrouble(cause) ?? coded('export.failure', { detail: errorMessage(cause) || 'Error' });
}

/** Null for any other failure than one of the share key. */
export function keyFailure(cause: unknown): CodedMessage | null {
  return cause instanceof ShareError && cause.code?.startsWith('key-') ? wordShareError(cause) : null;
}

/** Null for a failure that the catalog has no words for. */
function wordShareError({ code, params, skips }: ShareError): CodedMessage | null {
  if (code === null) return null;
  if (code !== 'nothing-qualifies' && code !== 'nothing-new') return coded(`export.${code}`, params);
  if (skips.length === 0) return coded(`export.${code}`);
  return coded(`export.${code}.skipped`, { skipped: listOf(skips) });
}

/**
 * A list has a message for each length. One for two items, nested as often as needed, would not do: messages are only
 * translated two levels deep.
 */
const LISTS = ['two', 'three', 'four', 'five'] as const;

function listOf(skips: readonly LeftOut[]): CodedMessage {
  const items = skips.map(({ reason, count }) => coded(`export.skip.${reason}`, { n: count }));
  if (items.length === 1) return items[0]!;
  const told = Object.fromEntries(items.slice(0, 5).map((item, index) => ['abcde'[index]!, item]));
  if (items.length > 5) return coded('export.details.more', { ...told, more: items.length - 5 });
  return coded(`export.details.${LISTS[items.length - 2]!}`, told);
}
