// The folder in which uploads wait: what is sent is exactly what was signed, and outlasts an end of the application.

import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  makeFolder,
  renameRetrying,
  sha256Hex,
  syncFolder,
  unlessMissing,
  writeFileAtomic,
} from '@orvane/base';
import {
  createEvidenceManifest,
  DIGEST,
  evidenceManifestPath,
  type IntakeLimits,
  intakeBoundsErrors,
  type ShareableMatch,
  type ShareKeypair,
  serializeEvidenceManifest,
  validateEvidenceManifest,
} from '@orvane/share';
import type { Store } from '@orvane/store';
import { knownTrouble } from '../words/record-trouble.ts';
import { evidenceOf } from './committed-evidence.ts';
import type { ShareContext } from './context.ts';
import {
  parseProgress,
  parseUploadFile,
  type StagedUpload,
  UPLOAD_VERSION,
  type UploadProgress,
} from './staged-files.ts';
import { UploadStop } from './upload-stop.ts';
import { scrubbedError, stopMessage } from './upload-texts.ts';

export interface StagedEntry {
  dir: string;
  sha256: string;
  upload: StagedUpload;
  progress: UploadProgress;
}

export interface StagedManifest {
  bytes: Uint8Array;
  /** In the order to which the intake's findings refer. */
  matchIds: string[];
}

const UPLOAD_FILE = 'upload.json';
const PROGRESS_FILE = 'progress.json';
/** How the names of folders begin that are being written, and being removed. */
const PARTIAL = '.partial-';
const DONE = '.done-';
/** The folders that are ours: the player may keep other things beside them. */
const OWN_FOLDER = /^(?:\.partial-|\.done-)[0-9a-f]{12}$|^[0-9a-f]{64}$/;

export class StagingArea {
  readonly #root: string;
  readonly #share: ShareContext<Store>;
  readonly #limits: IntakeLimits;

  constructor(root: string, share: ShareContext<Store>, limits: IntakeLimits) {
    this.#root = root;
    this.#share = share;
    this.#limits = limits;
  }

  /** Puts a bundle of these matches among those that wait. Null when none of them can be shared any more. */
  async stage(
    matches: readonly ShareableMatch[],
    file: string,
    signal: AbortSignal,
  ): Promise<StagedEntry | { tooLarge: string } | null> {
    const { log } = this.#share;
    // Before the `try`: a key that cannot be used has a message of its own.
    const keypair = this.#share.keypair();
    const folder = this.#fresh(PARTIAL);
    try {
      makeFolder(this.#root);
      makeFolder(folder);
      const upload = await this.#writeUpload(folder, matches, file, keypair, signal);
      if (upload === null || 'tooLarge' in upload) return upload;
      const sha256 = upload.bundleSha256;
      const dir = join(this.#root, sha256);
      // The folder gets its final name once all of it is on the disk.
      renameRetrying(folder, dir);
      syncFolder(this.#root);
      log('info', 'upload.staged', {
        file,
        matches: Object.keys(upload.digests).length,
        bytes: upload.bytes,
        committed: Object.keys(upload.slices).length,
      });
      return { dir, sha256, upload, progress: parseProgress(null) };
    } catch (error) {
      signal.throwIfAborted();
      const detail = scrubbedError(error);
      log('warn', 'upload.stage-failed', { file, error: detail });
      throw new UploadStop('error', stopMessage('not-staged', { detail: knownTrouble(error) ?? detail }));
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  /** Writes the bundle, the manifest of its evidence, and the record of both. */
  async #writeUpload(
    folder: string,
    matches: readonly ShareableMatch[],
    file: string,
    keypair: ShareKeypair,
    signal: AbortSignal,
  ): Promise<StagedUpload | { tooLarge: string } | null> {
    const { store, chooser, appVersion, now, log } = this.#share;
    const options = { keypair, appVersion, createdAt: now().toISOString(), signal };
    const bundle = await chooser.writeBundle(join(folder, file), matches, options);
    if (bundle === null) return null;

    const { sha256, bytes, digests } = bundle;
    const evidence = await evidenceOf(store, digests.keys(), signal);
    const preparedAt = now().toISOString();
    const entries = evidence.map(({ entry }) => entry);
    const manifest = serializeEvidenceManifest(
      createEvidenceManifest({ keypair, createdAt: preparedAt, bundle, matches: entries }),
    );
    const counts = { file, matches: digests.size };
    const size = { bundleBytes: bytes, manifestBytes: Buffer.byteLength(manifest) };
    const [tooLarge] = intakeBoundsErrors({ ...counts, ...size }, this.#limits);
    if (tooLarge !== undefined) {
      log('info', 'upload.part-cut', { ...counts, reason: tooLarge });
      return { tooLarge };
    }

    const slices: StagedUpload['slices'] = {};
    for (const { entry, path } of evidence) {
      if (path !== null) slices[entry.matchId] = { path, ...entry.slice! };
    }
    const upload: StagedUpload = {
      uploadVersion: UPLOAD_VERSION,
      bundleSha256: sha256,
      file,
      bytes,
      preparedAt,
      digests: Object.fromEntries(digests),
      slices,
    };
    await writeFile(join(folder, evidenceManifestPath(file)), manifest, { flush: true });
    await writeFile(join(folder, UPLOAD_FILE), jsonText(upload), { flush: true });
    return upload;
  }

  // ---- What waits. A file that is there and cannot be read right now fails the call: nothing is taken for lost. ----

  /** Oldest first. */
  list(): StagedEntry[] {
    const entries = this.#uploads().flatMap((sha256) => {
      const dir = join(this.#root, sha256);
      const upload = parseUploadFile(textOf(join(dir, UPLOAD_FILE)) ?? '', sha256);
      const progress = parseProgress(textOf(join(dir, PROGRESS_FILE)));
      return upload === null ? [] : [{ dir, sha256, upload, progress }];
    });
    const place = ({ upload, sha256 }: StagedEntry) => `${upload.preparedAt} ${sha256}`;
    return entries.sort((a, b) => (place(a) < place(b) ? -1 : 1));
  }

  count(): number {
    return this.#uploads().length;
  }

  #uploads(): string[] {
    return this.#folders().filter((name) => DIGEST.test(name));
  }

  #folders(): string[] {
    // Known by name alone: Windows calls what is synced with a cloud neither a file nor a folder.
    return (unlessMissing(() => readdirSync(this.#root)) ?? []).filter((name) => OWN_FOLDER.test(name));
  }

  /** Null when it is gone, is not what was signed, or belongs to another bundle. */
  manifest({ dir, sha256, upload }: StagedEntry): StagedManifest | null {
    const bytes = unlessMissing(() => readFileSync(join(dir, evidenceManifestPath(upload.file))));
    if (bytes === null) return null;
    const read = validateEvidenceManifest(bytes);
    if (!read.ok) return null;
    const { bundle, matches } = read.manifest;
    const isOfBundle =
      bundle.sha256 === sha256 && bundle.file === upload.file && bundle.bytes === upload.bytes;
    return isOfBundle ? { bytes, matchIds: matches.map(({ matchId }) => matchId) } : null;
  }

  /** Null when the file is not the staged one any more. */
  bundle({ dir, sha256, upload }: StagedEntry): Uint8Array | null {
    const bytes = unlessMissing(() => readFileSync(join(dir, upload.file)));
    return bytes && sha256Hex(bytes) === sha256 ? bytes : null;
  }

  /** Changes the progress in memory, and saves it. False when the disk did not take it. */
  writeProgress(staged: StagedEntry, patch: Partial<UploadProgress>): boolean {
    staged.progress = { ...staged.progress, ...patch };
    try {
      writeFileAtomic(join(staged.dir, PROGRESS_FILE), Buffer.from(jsonText(staged.progress)));
      return true;
    } catch (error) {
      const fields = { file: staged.upload.file, error: scrubbedError(error) };
      this.#share.log('warn', 'upload.progress-failed', fields);
      return false;
    }
  }

  // ---- What goes. ----

  /**
   * Ends an upload at once, and frees its room. The folder is renamed first: if it can be removed only in part, the
   * rest is not taken for an upload that waits.
   */
  async retire(dir: string): Promise<void> {
    let done = this.#fresh(DONE);
    try {
      renameRetrying(dir, done);
    } catch {
      // Removed under its old name. If that fails halfway, the next run finds the upload incomplete, and removes the
      // rest.
      done = dir;
    }
    try {
      await rm(done, { recursive: true, force: true });
    } catch (error) {
      this.#share.log('warn', 'upload.remove-failed', { error: scrubbedError(error) });
    }
  }

  #fresh(prefix: string): string {
    return join(this.#root, `${prefix}${randomBytes(6).toString('hex')}`);
  }

  /** Removes what an ended process left half-done, and what is no staged upload. */
  sweep(): void {
    const { log } = this.#share;
    for (const name of this.#folders()) {
      const dir = join(this.#root, name);
      try {
        if (!DIGEST.test(name)) {
          // By its name, this folder was left half-written or half-removed.
          rmSync(dir, { recursive: true, force: true });
          continue;
        }
        const text = textOf(join(dir, UPLOAD_FILE));
        if (text !== null && parseUploadFile(text, name) !== null) continue;
        void this.retire(dir);
        const reason = text === null ? 'no upload.json' : "an upload.json that is not this upload's";
        log('warn', 'upload.swept', { reason });
      } catch (error) {
        log('warn', 'upload.sweep-failed', { error: scrubbedError(error) });
      }
    }
  }
}

function textOf(path: string): string | null {
  return unlessMissing(() => readFileSync(path, 'utf8'));
}

function jsonText(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}
