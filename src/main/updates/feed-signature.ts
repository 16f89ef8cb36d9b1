// Tells whether a release key has signed what an update feed offers. This check does not rest on the client that reads
// the feed and installs updates, so that a ready-made client could take its place: it reads the feed again, with its
// signature. The client follows redirects; what is signed must lie at the feed's own address.

import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@orvane/base';
import {
  type LatestRelease,
  parseLatestYml,
  type ReleaseVerification,
  UPDATE_FEED_FILE,
  verifyRelease,
} from '@orvane/share';
import { type CodedMessage, coded } from '@orvane/shared';
import { fetchSmallFile, type SmallFile } from '../downloads/other-hosts.ts';

export const MAX_FEED_BYTES = 64 * 1024;
const SIGNATURE_FILE = `${UPDATE_FEED_FILE}.sig`;

/** A feed is the folder of its files; an address that names the feed's file means the folder around it. */
export function feedFile(feed: string, name: string): string {
  const folder = feed.endsWith(`/${UPDATE_FEED_FILE}`) ? feed.slice(0, -UPDATE_FEED_FILE.length) : feed;
  return `${folder.replace(/\/+$/, '')}/${name}`;
}

/** Why the offered release is not to be trusted; null when a trusted key has signed it. */
export async function feedProblem(
  feed: string,
  offered: LatestRelease,
  trustedKeys: readonly string[],
): Promise<CodedMessage | null> {
  const read = (name: string) => fetchSmallFile(feedFile(feed, name), MAX_FEED_BYTES);
  let files: [release: SmallFile, signature: SmallFile];
  try {
    files = await Promise.all([read(UPDATE_FEED_FILE), read(SIGNATURE_FILE)]);
  } catch (error) {
    return coded('updater.feed.unreachable', { detail: errorMessage(error) });
  }
  const [release, signature] = files;
  if (release.bytes === null) return fileProblem(UPDATE_FEED_FILE, release.status);
  if (signature.bytes === null) return fileProblem(SIGNATURE_FILE, signature.status);
  try {
    const expected = { purpose: 'update-feed', file: UPDATE_FEED_FILE, trustedKeys } as const;
    const verified = verifyRelease(signature.bytes, release.bytes, expected);
    if (!verified.ok) return signatureProblem(verified);
    const signed = parseLatestYml(new TextDecoder('utf-8', { fatal: true }).decode(release.bytes));
    if (signed === null) return coded('updater.feed.bad-form', { file: UPDATE_FEED_FILE });
    return isDeepStrictEqual(signed, offered)
      ? null
      : coded('updater.feed.mismatch', { file: UPDATE_FEED_FILE });
  } catch (error) {
    return coded('updater.feed.check-failed', { detail: errorMessage(error) });
  }
}

/** What is wrong with a file that came with an unexpected status, or is too large. */
function fileProblem(file: string, code: number): CodedMessage {
  const status = String(code);
  if (code === 200) return coded('updater.feed.too-large', { file, cap: '64 KiB' });
  if (code >= 300 && code < 400) return coded('updater.feed.redirect', { file, status });
  if (file === UPDATE_FEED_FILE) return coded('updater.feed.unreadable', { file, status });
  return code === 404
    ? coded('updater.feed.unsigned', { file })
    : coded('updater.feed.signature-unreadable', { status });
}

/** A feed may be read while it is being replaced: then its new signature stands beside the old file. */
function signatureProblem({ codes, errors }: ReleaseVerification): CodedMessage {
  const file = UPDATE_FEED_FILE;
  return codes.length === 1 && codes[0] === 'digest'
    ? coded('updater.feed.torn', { file })
    : coded('updater.feed.not-signed', { file, detail: errors[0]! });
}
