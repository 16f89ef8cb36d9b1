// Looks for a newer data pack when it is asked to, and installs it for the next start.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '@orvane/base';
import {
  catalogDataPresent,
  listPackPaths,
  PACK_REMOTE,
  type PackIncompatibility,
  type PackManifest,
  packIncompatibilityCode,
  packIncompatibilityText,
  readPackFormats,
  readPackPointer,
} from '@orvane/catalog';
import { type CatalogPackStatus, CodedError, type CodedMessage, coded } from '@orvane/shared';
import { type CatalogPackController, unavailablePacks } from '../contracts/controllers.ts';
import { PublishedStatus } from '../contracts/published-status.ts';
import { fetchSmallFile } from '../downloads/other-hosts.ts';
import type { ReleaseSource } from '../downloads/release-source.ts';
import type { Log } from '../log/json-lines.ts';
import { catalogFoldersOf, type GameData } from './game-data.ts';
import { installPack } from './install.ts';
import { packsFolder, usePackFromNextStart } from './installed.ts';
import { type SignedManifest, trustedManifest } from './manifest.ts';

const KIB = 1024;
/**
 * These three limits are also written out in the messages below, as "4 KiB", "4 MiB" and "64 KiB",
 * so a changed number needs a changed text.
 */
const MAX_POINTER = 4 * KIB;
const MAX_MANIFEST = 4 * KIB * KIB;
const MAX_SIGNATURE = 64 * KIB;

export interface PackControllerOptions {
  dataDir: string;
  /** What this run works with. */
  gameData: GameData;
  version: string;
  release: Pick<ReleaseSource, 'packOrigin' | 'trustedKeys'>;
  log: Log;
}

/**
 * Chooses once, when the controller is made. Without a release key no manifest could pass its
 * signature check, so that is settled before the data on disk is looked at.
 */
export function createPackController(options: PackControllerOptions): CatalogPackController {
  const { gameData, release } = options;
  const reason = release.trustedKeys.length === 0 ? coded('pack.unavailable.run') : dataProblem(gameData);
  return reason === null ? new PackController(options) : unavailablePacks(gameData.inUse, reason);
}

/** Why no pack can take the place of this data. */
function dataProblem({ sources }: GameData): CodedMessage | null {
  if (!catalogDataPresent(catalogFoldersOf(sources))) return coded('pack.unavailable.noCatalog');
  if (!existsSync(sources.statsFile)) return coded('pack.unavailable.noStats');
  // Both results are thrown away: the calls are made to see whether they throw. An installation
  // lists the same paths again to find files that it can copy instead of downloading.
  try {
    listPackPaths(sources);
    readPackFormats(sources);
    return null;
  } catch (error) {
    return coded('pack.unavailable.unreadable', { detail: errorMessage(error) });
  }
}

/**
 * An outcome without `installed` leaves the earlier value in the status, so a failed check does
 * not forget a pack that was installed before it in this run.
 */
type Outcome = Pick<CatalogPackStatus, 'state' | 'message'> & Partial<Pick<CatalogPackStatus, 'installed'>>;

class PackController extends PublishedStatus<CatalogPackStatus> implements CatalogPackController {
  readonly #options: PackControllerOptions;
  readonly #disposed = new AbortController();
  /**
   * Set exactly while a check runs, so that two checks do not write into the same pack folder.
   */
  #running: Promise<CatalogPackStatus> | null = null;

  constructor(options: PackControllerOptions) {
    super('catalogPack:status', options.log, {
      state: 'idle',
      inUse: options.gameData.inUse,
      installed: null,
      message: null,
      lastCheckedAt: null,
    });
    this.#options = options;
  }

  /** A call during a check joins it. */
  check(): Promise<CatalogPackStatus> {
    // `finally` clears the field after success and failure alike. Callers get the promise that
    // follows it, so once their wait is over, the next call starts a new check.
    this.#running ??= this.#check().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /**
   * The abort ends downloads under way. The check that waits for them still settles, with the
   * state "error".
   */
  override dispose(): void {
    super.dispose();
    this.#disposed.abort();
  }

  /**
   * Turns a failure of `#look` into a status instead of a rejection. `lastCheckedAt` is set after
   * a failure too, so it tells when a check ended and not that it succeeded.
   */
  async #check(): Promise<CatalogPackStatus> {
    this.change({ state: 'checking', message: null });
    const outcome = await this.#look().catch((error): Outcome => {
      // A coded reason stays whole inside `pack.checkFailed`, where its own code can still be
      // read; another error is reduced to its text.
      const detail = error instanceof CodedError ? error.coded : errorMessage(error);
      const message = coded('pack.checkFailed', { detail });
      // After `dispose` the abort itself makes the check fail, which is not worth a warning.
      if (!this.#disposed.signal.aborted)
        this.#options.log('warn', 'pack.check-failed', { error: message.text });
      return { state: 'error', message };
    });
    return this.change({ ...outcome, lastCheckedAt: new Date().toISOString() });
  }

  /**
   * Goes from the cheapest question to the dearest: the number of the newest pack, then its
   * manifest, then its files. Each early return spares the downloads after it.
   */
  async #look(): Promise<Outcome> {
    const { dataDir, gameData, version, release, log } = this.#options;
    const { inUse, installed } = this.status();
    const base = `${release.packOrigin}/`;
    const { signal } = this.#disposed;

    const published = await publishedPack(base, signal);
    if (published === null) return { state: 'up-to-date', message: coded('pack.none') };
    // A pack installed in this run is not in use until the next start, yet it counts here. With
    // pack 1 in use, 2 installed and 2 published, 2 <= 2 ends the check as "installed"; comparing
    // with pack 1 would download 2 again.
    const newest = installed ?? inUse;
    // A lower published number ends here as well, so a check does not go back to an older pack.
    if (published <= newest.sequence) {
      return { state: installed === null ? 'up-to-date' : 'installed', message: null };
    }
    const signed = await fetchManifest(base, published, signal);
    const manifest = trustedManifest(signed, published, release.trustedKeys);
    // An unfit pack is no failure. It is found before any of the pack's files is downloaded, and
    // since nothing is stored, the next check judges it again.
    const unfit = packIncompatibilityCode(manifest, version);
    if (unfit !== null) {
      log('info', 'pack.waiting', { sequence: published, reason: packIncompatibilityText(unfit) });
      return { state: 'waiting', message: waitingMessage(manifest, unfit) };
    }
    const packs = packsFolder(dataDir);
    const folder = join(packs, String(published));
    // The pointer may be written only after this has succeeded. The other way round, a download
    // cut off in between would leave the next start with a pointer to an incomplete pack.
    await installPack({ base, folder, manifest, signed, inUse: gameData.sources, signal });
    usePackFromNextStart(packs, published);
    log('info', 'pack.installed', { sequence: published });
    // `inUse` is left out on purpose: this run goes on with the data it started with.
    return {
      state: 'installed',
      message: null,
      installed: { sequence: published, build: manifest.catalogBuild },
    };
  }
}

/** The number of the newest pack; null before the first. */
async function publishedPack(base: string, signal: AbortSignal): Promise<number | null> {
  const { status, bytes } = await fetchSmallFile(base + PACK_REMOTE.latest, MAX_POINTER, signal);
  // A 404 is the normal answer before the first pack, so it must be told apart before the other
  // statuses become errors.
  if (status === 404) return null;
  if (status !== 200) throw new CodedError(coded('pack.latest.status', { status: String(status) }));
  // With status 200, null bytes mean that the answer was longer than the cap.
  if (bytes === null) throw new CodedError(coded('pack.latest.tooLarge', { cap: '4 KiB' }));
  const pointer = readPackPointer(bytes);
  if (pointer === null) throw new CodedError(coded('pack.latest.unreadable'));
  return pointer.sequence;
}

/**
 * Fetches both files at once and hands on their raw bytes. Nothing in them is believed until
 * `trustedManifest` has checked one against the other.
 */
async function fetchManifest(base: string, wanted: number, signal: AbortSignal): Promise<SignedManifest> {
  const sequence = String(wanted);
  const [manifest, signature] = await Promise.all([
    fetchSmallFile(base + PACK_REMOTE.manifest(wanted), MAX_MANIFEST, signal),
    fetchSmallFile(base + PACK_REMOTE.signature(wanted), MAX_SIGNATURE, signal),
  ]);
  // Both statuses go into the message, so 200 and 404 show that just the signature is lacking.
  if (manifest.status !== 200 || signature.status !== 200) {
    const statuses = { manifest: String(manifest.status), signature: String(signature.status) };
    throw new CodedError(coded('pack.manifest.notDownloaded', { sequence, ...statuses }));
  }
  if (manifest.bytes === null)
    throw new CodedError(coded('pack.manifest.tooLarge', { sequence, cap: '4 MiB' }));
  if (signature.bytes === null) {
    throw new CodedError(coded('pack.signature.tooLarge', { sequence, cap: '64 KiB' }));
  }
  return { manifest: manifest.bytes, signature: signature.bytes };
}

function waitingMessage({ sequence: number }: PackManifest, unfit: PackIncompatibility): CodedMessage {
  const sequence = String(number);
  // The code becomes part of the message key: "needs-newer" gives `pack.waiting.needs-newer`. A
  // new code therefore needs a message under that name.
  if (unfit.code !== 'format') {
    const { code, version, minimum } = unfit;
    return coded(`pack.waiting.${code}`, { sequence, version, minimum });
  }
  const { part, found, wanted } = unfit;
  // A format is a number or a name. Names stand in quotation marks, which differ from language to language.
  const form = typeof found === 'string' ? 'pack.waiting.format.named' : 'pack.waiting.format';
  return coded(form, { sequence, part, found: String(found), wanted: String(wanted) });
}
