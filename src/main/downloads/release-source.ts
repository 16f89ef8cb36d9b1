// Whom a build trusts for what it downloads, and where its downloads come from.
import { PACK_ORIGIN, RELEASE_PUBLIC_KEYS, UPDATE_FEED_URL } from '@orvane/shared';

export interface ReleaseSource {
  /** Nothing is downloaded without one. */
  trustedKeys: readonly string[];
  packOrigin: string;
  /** Null for a build that has no update feed of its own. */
  updateFeed: string | null;
}

export const BUILD_RELEASE_SOURCE: ReleaseSource = {
  trustedKeys: RELEASE_PUBLIC_KEYS,
  packOrigin: PACK_ORIGIN,
  updateFeed: UPDATE_FEED_URL,
};
