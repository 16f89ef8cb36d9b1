// What sharing works with, whether matches go to a file or to the intake service.
import { join } from 'node:path';
import {
  ContributionChooser,
  type ContributionSource,
  generateShareKeypair,
  loadShareKeypair,
  SHARE_KEY_FILE,
  type ShareKeypair,
} from '@orvane/share';
import type { Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';

/** As much as a contribution can carry. */
const CLIENT_BUILD_LENGTH = 64;

/** What exports need of the store, and all that there is of sample data. Uploads need a whole `Store`. */
type ShareStore = ContributionSource &
  Pick<
    Store,
    | 'dataDir'
    | 'committedSlice'
    | 'listShares'
    | 'loggedShareMatchIds'
    | 'recordShare'
    | 'recordSharedContributions'
  >;

interface ShareKey {
  /** Made when it is first needed. */
  keypair: () => ShareKeypair;
  /** Null for a key that only lives in memory. */
  keyFile: string | null;
}

export interface ShareContext<Source extends ShareStore = ShareStore> extends ShareKey {
  store: Source;
  chooser: ContributionChooser;
  appVersion: string;
  clientBuild: string | null;
  log: Log;
  now: () => Date;
  /** Whether matches are left out whose clock was far from the game server's. Sample matches know no such clock. */
  serverClock: boolean;
}

interface ShareContextOptions<Source extends ShareStore>
  extends Omit<ShareContext<Source>, 'chooser' | 'now' | 'serverClock'> {
  serverClock?: boolean;
}

/** One for the life of the store: it keeps what it found out about the matches. */
export function shareContext<Source extends ShareStore>(
  options: ShareContextOptions<Source>,
): ShareContext<Source> {
  const chooser = new ContributionChooser(options.store, options.clientBuild);
  return { now: () => new Date(), serverClock: true, ...options, chooser };
}

/** How contributions name the program that read the match. The version grows with each generation of the protocol. */
export function clientBuildOf(schemaVersion: string): string {
  return `schema ${schemaVersion}`.slice(0, CLIENT_BUILD_LENGTH);
}

export function installKeypair({ dataDir, driver }: Store): ShareKey {
  const load = once(() => loadShareKeypair(dataDir));
  const keypair = () => {
    // The key went with a data directory that was moved away: another one must not be made in its place. One that is
    // known signs nothing either, for nothing could remember that it left.
    driver.refuseWhenGone();
    return load();
  };
  return { keypair, keyFile: join(dataDir, SHARE_KEY_FILE) };
}

export function memoryKeypair(): ShareKey {
  return { keypair: once(generateShareKeypair), keyFile: null };
}

/** A failure is not kept. */
function once(make: () => ShareKeypair): () => ShareKeypair {
  let made: ShareKeypair | null = null;
  return () => {
    made ??= make();
    return made;
  };
}
