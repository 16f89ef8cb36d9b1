// Looks for a newer version of the application, downloads it when the player agrees, and has it installed at the end.
import { errorMessage } from '@orvane/base';
import { compareAppVersions } from '@orvane/catalog';
import type { LatestRelease } from '@orvane/share';
import { CodedError, type CodedMessage, coded, type UpdaterStatus } from '@orvane/shared';
import { disabledUpdater, type UpdaterController } from '../contracts/controllers.ts';
import { PublishedStatus } from '../contracts/published-status.ts';
import type { ReleaseSource } from '../downloads/release-source.ts';
import type { Log } from '../log/json-lines.ts';
import { isFeedAddress } from '../settings/feed-address.ts';
import type { UpdateQuestion } from '../words/words.ts';
import type { UpdateClient } from './client.ts';
import { feedProblem } from './feed-signature.ts';

/**
 * The longest detail in characters, with the three dots of a shortened one counted in.
 */
const MAX_DETAIL = 300;

interface UpdaterOptions {
  client: UpdateClient;
  release: Pick<ReleaseSource, 'updateFeed' | 'trustedKeys'>;
  version: string;
  /** The feed of the settings, read at each check. */
  chosenFeed: () => string | null;
  agree: (question: UpdateQuestion) => Promise<boolean>;
  /** Ends the application, which starts the installer as the last thing. */
  quit: () => void;
  log: Log;
}

/** Installers are made for Windows; and without a release key nothing that a feed offers could be trusted. */
export function createUpdater(
  options: UpdaterOptions & { packaged: boolean; platform?: NodeJS.Platform },
): UpdaterController {
  const { packaged, platform = process.platform, release, version } = options;
  if (!packaged) return disabledUpdater(coded('updater.disabled.development'), version);
  const isAble = platform === 'win32' && release.trustedKeys.length > 0;
  return isAble ? new Updater(options) : disabledUpdater(coded('updater.disabled.build'), version);
}

/**
 * The feed is kept beside its release, so that a download goes to the feed that was checked even
 * when the settings have changed since.
 */
interface Offer {
  feed: string;
  release: LatestRelease;
}

/**
 * The published state decides what may happen next: `download` needs `available` and `install`
 * needs `downloaded`. After any wait for the player both conditions are tested again, because a
 * check may have run in the meantime. The private fields hold what the page is not told: the
 * offer, the path of the installer and whether a question is open.
 */
class Updater extends PublishedStatus<UpdaterStatus> implements UpdaterController {
  readonly #options: UpdaterOptions;
  /**
   * Set only once `feedProblem` has found nothing wrong, and emptied at the start of each look at
   * a feed.
   */
  #offer: Offer | null = null;
  /**
   * Survives a check that fails, so a feed that is out of reach does not lose an installer that is
   * already here. It is emptied when the feed no longer offers a newer version and when another
   * download begins.
   */
  #installer: { path: string; version: string } | null = null;
  #isAsking = false;

  constructor(options: UpdaterOptions) {
    super('updater:status', options.log, {
      state: 'idle',
      reason: null,
      feedUrl: null,
      feedSource: null,
      buildFeedUrl: options.release.updateFeed,
      currentVersion: options.version,
      available: null,
      progress: null,
      lastCheckedAt: null,
      error: null,
    });
    this.#options = options;
  }

  async check(trigger: 'manual' | 'launch'): Promise<UpdaterStatus> {
    const { state } = this.status();
    // Nothing is awaited between this test and the change to `checking`, so two calls in quick
    // succession cannot both start a check.
    if (state === 'checking' || state === 'downloading') return this.status();
    const { release, chosenFeed } = this.#options;
    const chosen = chosenFeed();
    const feedUrl = chosen ?? release.updateFeed;
    // Wipes what an earlier check left behind; an outcome without `available`, such as an error,
    // therefore publishes none.
    const clean = { reason: null, available: null, progress: null, error: null };
    if (feedUrl === null) {
      const reason = coded('updater.noFeed');
      return this.change({ ...clean, state: 'no-feed', reason, feedUrl, feedSource: null });
    }
    const feedSource = chosen === null ? 'build' : 'settings';
    this.change({ ...clean, state: 'checking', feedUrl, feedSource });
    const outcome = await this.#look(feedUrl);
    this.change({ ...outcome, lastCheckedAt: new Date().toISOString() });
    // Who lets the application look at each launch has agreed to the download in the settings.
    return trigger === 'launch' && outcome.state === 'available' ? this.#download() : this.status();
  }

  async download(): Promise<UpdaterStatus> {
    if (this.status().state !== 'available' || !(await this.#agrees('download'))) return this.status();
    return this.#download();
  }

  async install(): Promise<UpdaterStatus> {
    if (this.status().state !== 'downloaded' || !(await this.#agrees('install'))) return this.status();
    // As in `#download`, the check at launch may have come in between, and found the version withdrawn.
    if (this.#installer !== null) this.#options.quit();
    return this.status();
  }

  /**
   * Asks nothing: an installer that was downloaded is started at the end even if the player never
   * chose to install it at once.
   */
  installOnQuit(): void {
    if (this.#installer !== null) this.#options.client.install(this.#installer.path);
  }

  async #look(feed: string): Promise<Pick<UpdaterStatus, 'state'> & Partial<UpdaterStatus>> {
    const { client, version, release: source } = this.#options;
    // Emptied before the first wait, so that a download whose question is still open finds no
    // outdated offer.
    this.#offer = null;
    if (!isFeedAddress(feed)) {
      return this.#failed(coded('updater.feedRefused', { detail: coded('updater.feed.address') }));
    }
    try {
      const release = await client.check(feed);
      // An equal version is no update either, and an older one is never offered: with 1.4.0
      // running, 1.4.0 from the feed gives `up-to-date`.
      if (compareAppVersions(release.version, version) !== 1) {
        // A newer version that was downloaded before has been withdrawn.
        this.#installer = null;
        return { state: 'up-to-date' };
      }
      // Must come before the offer is stored, because the download trusts the size and checksum in
      // `release`.
      const problem = await feedProblem(feed, release, source.trustedKeys);
      if (problem !== null) {
        return this.#failed(coded('updater.refused', { version: release.version, problem }));
      }
      this.#offer = { feed, release };
      const available = { version: release.version, releaseDate: release.releaseDate, notes: null };
      // When this very version has been downloaded already, the state goes straight back to
      // `downloaded`.
      const isHere = this.#installer?.version === release.version;
      return { state: isHere ? 'downloaded' : 'available', available };
    } catch (error) {
      return this.#failed(failure('updater.check.failed', error));
    }
  }

  async #download(): Promise<UpdaterStatus> {
    const offer = this.#offer;
    // While the question was open, the check at launch may have withdrawn the offer, or begun the download.
    if (offer === null || this.status().state !== 'available') return this.status();
    const { feed, release } = offer;
    // The client may empty its folder now, so the old path must not be started any more, even if
    // this download fails.
    this.#installer = null;
    // Without a total, the page tells no percentage yet.
    this.change({ state: 'downloading', progress: { percent: 0, transferred: 0, total: 0 } });
    const total = release.size;
    const onProgress = (transferred: number) => {
      // Rounded down, so 100 appears only with the last byte. For 400,000 bytes, 3,999 give 0 and
      // 4,000 give 1.
      const percent = Math.floor((100 * transferred) / total);
      // Publishes only when the whole number changes, not for every part received. As 0 is already
      // published, the real total first shows with a later percentage.
      if (percent === this.status().progress?.percent) return;
      this.change({ progress: { percent, transferred, total } });
    };
    try {
      const path = await this.#options.client.download(feed, release, onProgress);
      this.#installer = { path, version: release.version };
      return this.change({ state: 'downloaded', progress: null });
    } catch (error) {
      return this.change(this.#failed(failure('updater.download.failed', error)));
    }
  }

  /** One question at a time. */
  async #agrees(step: 'download' | 'install'): Promise<boolean> {
    const { feedUrl, available } = this.status();
    // A second request while the question is open counts as a refusal, and its caller returns the
    // status unchanged.
    if (this.#isAsking) return false;
    this.#isAsking = true;
    try {
      // Both callers have just seen `available` or `downloaded`, states that come with a feed and
      // a version; hence the `!`.
      return await this.#options.agree({ step, feedUrl: feedUrl!, version: available!.version });
    } finally {
      // Also runs when `agree` rejects; otherwise no question could be asked again.
      this.#isAsking = false;
    }
  }

  /**
   * Logs the error but publishes nothing: the callers pass the result to `change`.
   */
  #failed(error: CodedMessage): Pick<UpdaterStatus, 'state' | 'error' | 'progress'> {
    this.#options.log('warn', 'updater.failed', { error: error.text });
    return { state: 'error', error, progress: null };
  }
}

/**
 * A coded error keeps its code as the detail, so it can still be worded in the interface language.
 * Of any other error only the first line is kept: one of 350 characters is cut to 297 and gets
 * three dots, 300 in all.
 */
function failure(code: 'updater.check.failed' | 'updater.download.failed', error: unknown): CodedMessage {
  if (error instanceof CodedError) return coded(code, { detail: error.coded });
  const [line = ''] = errorMessage(error).split('\n', 1);
  if (line === '') return coded('updater.failedUnsaid');
  return coded(code, { detail: line.length > MAX_DETAIL ? `${line.slice(0, MAX_DETAIL - 3)}...` : line });
}
