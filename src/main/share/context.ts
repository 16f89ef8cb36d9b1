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

/** The longest text that a contribution can carry here. */
const CLIENT_BUILD_LENGTH = 64;

/** What exports need of the store. Sample data offers no more than this; uploads need a whole `Store`. */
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
  /** The computer's clock. `exportBundles` and `IntakeClient` are given one, because their tests choose the time. */
  now: () => Date;
  /** Whether matches are left out whose clock was far from the game server's. Sample matches know no such clock. */
  serverClock: boolean;
}

interface ShareContextOptions<Source extends ShareStore>
  extends Omit<ShareContext<Source>, 'chooser' | 'now' | 'serverClock'> {
  serverClock?: boolean;
}

/** Made once for each open store: the chooser remembers what it found out about the matches. */
export function shareContext<Source extends ShareStore>(
  options: ShareContextOptions<Source>,
): ShareContext<Source> {
  const chooser = new ContributionChooser(options.store, options.clientBuild);
  return { now: () => new Date(), serverClock: true, ...options, chooser };
}

/**
 * How contributions name the program that read the match. Each new generation of the protocol is added at the version's
 * end and tells builds apart, so a version that is too long loses its beginning.
 */
export function clientBuildOf(schemaVersion: string): string {
  const label = 'schema ';
  return label + schemaVersion.slice(label.length - CLIENT_BUILD_LENGTH);
}

export function installKeypair({ dataDir, driver }: Store): ShareKey {
  const load = once(() => loadShareKeypair(dataDir));
  const keypair = () => {
    // A data directory that was moved away has taken the key with it, and no other key must be made in its place. A key
    // that is loaded already signs nothing either, because nothing could record what left.
    driver.refuseWhenGone();
    return load();
  };
  return { keypair, keyFile: join(dataDir, SHARE_KEY_FILE) };
}

export function memoryKeypair(): ShareKey {
  return { keypair: once(generateShareKeypair), keyFile: null };
}

/** Makes the key once. After a failure, the next call tries again. */
function once(make: () => ShareKeypair): () => ShareKeypair {
  let made: ShareKeypair | null = null;
  return () => {
    made ??= make();
    return made;
  };
}
