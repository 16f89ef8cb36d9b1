// Tells the player what an export would carry, before anything is written.
import {
  BUNDLE_VERSION,
  CONTRIBUTION_KEY_ALLOWLIST,
  CONTRIBUTION_SCHEMA_VERSION,
  compareIds,
  type Skip,
} from '@orvane/share';
import { CodedError, coded, type SharePreview, type SkipCount } from '@orvane/shared';
import type { ShareContext } from './context.ts';
import { shareFailure } from './failures.ts';

export async function sharePreview(context: ShareContext): Promise<SharePreview> {
  const { store, chooser, now, serverClock, appVersion, clientBuild, keyFile } = context;
  const publicKey = publicKeyOf(context);
  const { shareable, skipped, isPreliminary } = await chooser.glance({ now: now(), serverClock });
  // Matches that left in a file, but whose digests the store could not keep: nothing tells whether they have changed
  // since.
  const logged = store.loggedShareMatchIds();
  const unrecorded = shareable.filter(({ exported, matchId }) => exported === 'never' && logged.has(matchId));
  return {
    ...(isPreliminary && { preliminary: true }),
    qualifying: shareable.length,
    matchIds: shareable.map(({ matchId }) => matchId),
    newOrChanged: shareable.filter(({ exported }) => exported !== 'unchanged').length,
    ...(unrecorded.length > 0 && { unrecorded: unrecorded.length }),
    skipped: countSkips(skipped),
    publicKey,
    keyFile,
    schemaVersion: CONTRIBUTION_SCHEMA_VERSION,
    bundleVersion: BUNDLE_VERSION,
    contents: [...CONTRIBUTION_KEY_ALLOWLIST],
    appVersion,
    clientBuild,
  };
}

function publicKeyOf({ keypair }: ShareContext): string {
  try {
    return keypair().publicKey;
  } catch (error) {
    throw new CodedError(shareFailure(error), { cause: error });
  }
}

/**
 * The most frequent reason first. The first finding of the oldest invalid match stands for all of them, so that the
 * text stays the same while new ones come.
 */
export function countSkips(skipped: readonly Skip[]): SkipCount[] {
  const invalid = skipped.filter((skip) => skip.reason === 'invalid');
  const [lowest] = invalid.sort((a, b) => compareIds(a.matchId, b.matchId));
  const groups = Map.groupBy(skipped, ({ reason }) => reason);
  const counts = Array.from(groups, ([reason, { length: count }]): SkipCount => {
    if (reason !== 'invalid') return { reason, count };
    return { reason, count, error: coded('export.finding', { finding: lowest!.errors[0]! }) };
  });
  return counts.sort((a, b) => b.count - a.count || (a.reason < b.reason ? -1 : 1));
}
