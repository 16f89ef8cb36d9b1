// Asks the stored matches in short steps whose the player's accounts are, before anybody has to ask them all at once.
import { keepVerifiedSelfUids, verifiedSelfUids } from './attribution.ts';
import type { StoreContext } from './context.ts';
import { recordVersion } from './read/changes.ts';
import { matchPages } from './read/match-pages.ts';

const MATCHES_AT_ONCE = 5_000;

export function* learnSelfUids({ driver }: StoreContext): Generator<void, void> {
  const version = recordVersion(driver);
  const uids = new Set<string>();
  for (const { where, params } of matchPages(driver, MATCHES_AT_ONCE)) {
    for (const uid of verifiedSelfUids(driver, where, params)) uids.add(uid);
    yield;
  }
  // A match that was stored meanwhile may have told another.
  if (recordVersion(driver) === version) keepVerifiedSelfUids(driver, uids);
}
