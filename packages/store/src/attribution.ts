// Remembers uids of the collecting player that appear in no stored match.
import type { StoreContext } from './context.ts';
import { textList } from './json-columns.ts';
import { getSetting, setSetting } from './settings.ts';

/** Holds the uids that were proven by a verify request in a copy that was not stored. */
const VERIFIED_SELF_UIDS_SETTING = 'verified_self_uids';

/** Runs inside the caller's transaction. */
export function rememberVerifiedSelfUid(context: StoreContext, uid: bigint): void {
  const uids = rememberedUids(context);
  if (uids.includes(uid.toString())) return;
  setSetting(context, VERIFIED_SELF_UIDS_SETTING, JSON.stringify(inOrder([...uids, uid.toString()])));
}

/**
 * The uids remembered so far. Damaged ones are skipped without an error, since every match that ends needs this list.
 */
export function rememberedUids(context: StoreContext): string[] {
  return textList(getSetting(context, VERIFIED_SELF_UIDS_SETTING)).filter((uid) => /^[1-9][0-9]*$/.test(uid));
}

export function inOrder(uids: readonly string[]): string[] {
  return [...new Set(uids)]
    .map(BigInt)
    .sort((a, b) => (a < b ? -1 : 1))
    .map(String);
}
