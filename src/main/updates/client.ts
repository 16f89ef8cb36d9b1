// Reads the update feed, downloads an installer and starts it. A download gets the installer's name only once it has
// the signed checksum.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder, renameRetrying } from '@orvane/base';
import { type LatestRelease, parseLatestYml, UPDATE_FEED_FILE } from '@orvane/share';
import { CodedError, coded } from '@orvane/shared';
import { received, request, smallFile } from '../downloads/other-hosts.ts';
import { feedFile, MAX_FEED_BYTES } from './feed-signature.ts';

/**
 * With 5 the loop in `requestThrough` sends at most six requests; when the sixth answer still
 * redirects, it gives up.
 */
const MAX_REDIRECTS = 5;

export interface UpdateClient {
  /** What the feed offers, before its signature is checked. */
  check(feed: string): Promise<LatestRelease>;
  /** Answers where the installer lies. */
  download(feed: string, release: LatestRelease, onProgress: (bytes: number) => void): Promise<string>;
  install(installer: string): void;
}

/**
 * `folder` must belong to updates alone, since `download` deletes it whole before it fetches
 * anything.
 */
export function createUpdateClient(folder: string): UpdateClient {
  return {
    async check(feed) {
      const { status, bytes } = await smallFile(
        await requestThrough(feedFile(feed, UPDATE_FEED_FILE)),
        MAX_FEED_BYTES,
      );
      if (status !== 200) throw new Error(`the feed answered ${status} when asked for ${UPDATE_FEED_FILE}`);
      // A 200 without bytes passes the status check above and is refused here, together with a
      // file that does not parse.
      const release = bytes && parseLatestYml(new TextDecoder().decode(bytes));
      if (!release) throw new Error(`the feed's ${UPDATE_FEED_FILE} is not in the form of a release`);
      return release;
    },
    async download(feed, release, onProgress) {
      const installer = join(folder, release.file);
      // An earlier run may have left the installer: when the computer is shut down with the application open, nothing
      // is installed.
      if (await isSigned(installer, release)) return installer;
      // Clears away installers of other versions, leftovers of a broken download and a file that
      // has just failed `isSigned`.
      await rm(folder, { recursive: true, force: true });
      makeFolder(folder);
      const partial = join(folder, `${release.file}.part`);
      const { status, body } = await requestThrough(feedFile(feed, release.file));
      if (status !== 200 || body === null) {
        // Nobody will read this body, so it is cancelled to let go of the connection.
        await body?.cancel();
        throw new Error(`the feed answered ${status} when asked for ${release.file}`);
      }
      try {
        await writeInstaller(partial, body, release, onProgress);
      } catch (error) {
        await rm(partial, { force: true });
        throw error;
      }
      // Reached only after `writeInstaller` has checked size and checksum and closed the file.
      // Renaming earlier would give the installer's name to bytes that nobody has compared yet.
      renameRetrying(partial, installer);
      return installer;
    },
    install(installer) {
      // `detached`, the ignored streams and `unref` together let the installer run on after the
      // application has ended. A failed start arrives as an `error` event, which would end the
      // process as an uncaught exception if nobody listened.
      const started = spawn(installer, { detached: true, stdio: 'ignore' });
      // A scanner may have taken the file away. The log is closed by now.
      started.on('error', (error) => console.error(`The installer could not be started: ${error.message}`));
      started.unref();
    },
  };
}

/**
 * A file that is missing or cannot be read counts as not signed, so the caller simply downloads
 * it. The checksum is compared as base64 text.
 */
async function isSigned(installer: string, { sha512 }: LatestRelease): Promise<boolean> {
  const hash = createHash('sha512');
  try {
    for await (const part of createReadStream(installer)) hash.update(part);
  } catch {
    return false;
  }
  return hash.digest('base64') === sha512;
}

async function writeInstaller(
  path: string,
  body: AsyncIterable<Uint8Array>,
  { file, size, sha512 }: LatestRelease,
  onProgress: (bytes: number) => void,
): Promise<void> {
  const hash = createHash('sha512');
  let written = 0;
  await using output = await open(path, 'w');
  for await (const part of received(body)) {
    written += part.length;
    // Stops before the surplus is written, so the disk never takes more than `size` bytes. With a
    // size of 100 and two parts of 60, `written` becomes 120, the second part is dropped, and the
    // comparison below fails.
    if (written > size) break;
    hash.update(part);
    await output.appendFile(part);
    onProgress(written);
  }
  if (written !== size || hash.digest('base64') !== sha512) {
    throw new Error(`${file} as downloaded is not the installer that was signed`);
  }
  // Brings the bytes to the disk before the caller renames the file, so that a power cut does not
  // leave a finished name on unfinished contents.
  await output.sync();
}

/** Follows redirects as long as they lead to https addresses. */
async function requestThrough(address: string): Promise<Response> {
  let target = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await request(target);
    const location = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || location === null) return response;
    await response.body?.cancel();
    // A relative location is resolved against the address that sent it, not against the first one.
    target = secureTarget(location, target);
  }
  throw new Error('the feed redirects without end');
}

function secureTarget(location: string, from: string): string {
  const url = URL.parse(location, from);
  if (url === null) throw new CodedError(coded('updater.redirect.unreadable'));
  if (url.protocol === 'https:') return url.href;
  // Leaves out the query and any user name and password, which could hold secrets, because this
  // address ends up in a message.
  const address = `${url.protocol}//${url.host}${url.pathname}`;
  throw new CodedError(coded('updater.redirect', { address }));
}
