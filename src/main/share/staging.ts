// The folder in which uploads wait: what is sent is exactly what was signed, and outlasts an end of the application.

import { createHash, randomBytes } from 'node:crypto';
import { createReadStream, readdirSync, readFileSync, rmSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, folderSynced, makeFolder, renameRetrying } from '@orvane/base';
import {
  createEvidenceManifest,
  DIGEST,
  type EvidenceEntry,
  evidenceManifestPath,
  INTAKE_LIMITS,
  type IntakeLimits,
  intakeBoundsErrors,
  type PreparedPart,
  type ShareKeypair,
  serializeEvidenceManifest,
  validateEvidenceManifest,
} from '@orvane/share';
import type { Log } from '../log/json-lines.ts';
import { knownTrouble } from '../words/record-trouble.ts';
import { committedEvidence, type EvidenceStore } from './committed-evidence.ts';
import {
  parseProgress,
  parseUploadFile,
  type StagedUpload,
  UPLOAD_VERSION,
  type UploadProgress,
  unlessMissing,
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

interface StagingOptions {
  store: EvidenceStore;
  keypair: () => ShareKeypair;
  limits?: IntakeLimits | undefined;
  now: () => Date;
  log: Log;
}

const UPLOAD_FILE = 'upload.json';
const PROGRESS_FILE = 'progress.json';
/** Being written, and being removed. */
const PARTIAL = '.partial-';
const DONE = '.done-';
/** The folder may be a link to one of the player's, in which nothing else is touched. */
const OWN_FOLDER = /^(?:\.partial-|\.done-)[0-9a-f]{12}$|^[0-9a-f]{64}$/;

export class StagingArea {
  readonly #root: string;
  readonly #options: StagingOptions;

  constructor(root: string, options: StagingOptions) {
    this.#root = root;
    this.#options = options;
  }

  // ---- What waits. ----

  /**
   * Oldest first. One that cannot be read right now still waits, and nobody knows with which matches: the call fails,
   * unless the caller wants to hear of it and have the others.
   */
  list(
    unread = (error: unknown): void => {
      throw error;
    },
  ): StagedEntry[] {
    const entries = this.#uploads().flatMap((sha256) => {
      const dir = join(this.#root, sha256);
      try {
        const upload = parseUploadFile(textOf(join(dir, UPLOAD_FILE)) ?? '', sha256);
        const progress = parseProgress(textOf(join(dir, PROGRESS_FILE)));
        return upload === null ? [] : [{ dir, sha256, upload, progress }];
      } catch (error) {
        unread(error);
        return [];
      }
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
    // By their names alone: Windows calls what is synced with a cloud neither a file nor a folder.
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

  /** The bundle in pieces; null when the file is not the staged one any more. */
  async bundle({ dir, sha256, upload }: StagedEntry): Promise<Uint8Array[] | null> {
    const pieces: Uint8Array[] = [];
    const digest = createHash('sha256');
    try {
      for await (const piece of createReadStream(join(dir, upload.file))) {
        digest.update(piece);
        pieces.push(piece);
      }
      return digest.digest('hex') === sha256 ? pieces : null;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null;
      throw error;
    }
  }

  // ---- Coming and going. ----

  /** The folder in which the next bundle is written. */
  async openFolder(): Promise<string> {
    const folder = this.#fresh(PARTIAL);
    makeFolder(this.#root);
    makeFolder(folder);
    return folder;
  }

  /** "cut" when the list of evidence is longer than the intake takes: the part is left as it is then. */
  async stage(part: PreparedPart, signal: AbortSignal): Promise<StagedEntry | 'cut'> {
    const { store, keypair, now, log, limits = INTAKE_LIMITS } = this.#options;
    const { fileName: file, bytes, sha256, digests } = part;
    const matches: EvidenceEntry[] = [];
    const slices: StagedUpload['slices'] = {};
    for (const matchId of digests.keys()) {
      signal.throwIfAborted();
      const { entry, path } = await committedEvidence(store, matchId);
      matches.push(entry);
      if (entry.slice && path !== null) slices[matchId] = { path, ...entry.slice };
    }
    const preparedAt = now().toISOString();
    const manifest = serializeEvidenceManifest(
      createEvidenceManifest({ keypair: keypair(), createdAt: preparedAt, bundle: part, matches }),
    );
    const counts = { file, matches: digests.size };
    const size = { bundleBytes: bytes, manifestBytes: Buffer.byteLength(manifest) };
    const [reason] = intakeBoundsErrors({ ...counts, ...size }, limits);
    if (reason !== undefined) {
      log('info', 'upload.part-cut', { ...counts, reason });
      return 'cut';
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
    const dir = join(this.#root, sha256);
    await this.#complete(part, dir, {
      [evidenceManifestPath(file)]: manifest,
      [UPLOAD_FILE]: jsonText(upload),
    });
    log('info', 'upload.staged', { ...counts, bytes, committed: Object.keys(slices).length });
    return { dir, sha256, upload, progress: parseProgress(null) };
  }

  /** The folder gets its name once all of it is on the disk. */
  async #complete(
    { folder, fileName: file }: PreparedPart,
    dir: string,
    files: Record<string, string>,
  ): Promise<void> {
    try {
      for (const [name, content] of Object.entries(files)) {
        await writeNew(join(folder, name), content);
      }
      renameRetrying(folder, dir);
      await folderSynced(this.#root);
    } catch (error) {
      rmSync(folder, { recursive: true, force: true });
      throw this.notStaged(file, error);
    }
  }

  /** What a failure means while a part is written, or is put among those that wait. */
  notStaged(file: string, cause: unknown): UploadStop {
    const detail = scrubbedError(cause);
    this.#options.log('warn', 'upload.stage-failed', { file, error: detail });
    return new UploadStop('error', stopMessage('not-staged', { detail: knownTrouble(cause) ?? detail }));
  }

  /** False when the disk did not take it. The entry knows it all the same. */
  async writeProgress(staged: StagedEntry, patch: Partial<UploadProgress>): Promise<boolean> {
    staged.progress = { ...staged.progress, ...patch };
    const path = join(staged.dir, PROGRESS_FILE);
    try {
      await writeNew(`${path}.tmp`, jsonText(staged.progress));
      renameRetrying(`${path}.tmp`, path);
      await folderSynced(staged.dir);
      return true;
    } catch (error) {
      const fields = { file: staged.upload.file, error: scrubbedError(error) };
      this.#options.log('warn', 'upload.progress-failed', fields);
      return false;
    }
  }

  /** Ends an upload at once, and frees its room. One that is removed halfway is never taken for one that waits. */
  async retire(dir: string): Promise<void> {
    let done = this.#fresh(DONE);
    try {
      renameRetrying(dir, done);
    } catch {
      done = dir;
    }
    try {
      await rm(done, { recursive: true, force: true });
    } catch (error) {
      this.#options.log('warn', 'upload.remove-failed', { error: scrubbedError(error) });
    }
  }

  #fresh(prefix: string): string {
    return join(this.#root, `${prefix}${randomBytes(6).toString('hex')}`);
  }

  /** Removes what an ended process left half-done, and what is no staged upload. */
  sweep(): void {
    const failed = (error: unknown) =>
      this.#options.log('warn', 'upload.sweep-failed', { error: scrubbedError(error) });
    let folders: string[] = [];
    try {
      folders = this.#folders();
    } catch (error) {
      failed(error);
    }
    for (const name of folders) {
      const dir = join(this.#root, name);
      try {
        if (name.startsWith(PARTIAL) || name.startsWith(DONE)) {
          rmSync(dir, { recursive: true, force: true });
          continue;
        }
        const reason = this.#reasonToSweep(dir, name);
        if (reason === null) continue;
        void this.retire(dir);
        this.#options.log('warn', 'upload.swept', { reason });
      } catch (error) {
        failed(error);
      }
    }
  }

  #reasonToSweep(dir: string, name: string): string | null {
    const text = textOf(join(dir, UPLOAD_FILE));
    if (text === null) return 'no upload.json';
    return parseUploadFile(text, name) === null ? "an upload.json that is not this upload's" : null;
  }
}

/** Waits for the disk, which may be slow, without holding up anything else. */
async function writeNew(path: string, text: string): Promise<void> {
  // What a killed process left there, or somebody's link, which would lead the text elsewhere.
  await rm(path, { force: true });
  await writeFile(path, text, { mode: 0o600, flush: true, flag: 'wx' });
}

function textOf(path: string): string | null {
  return unlessMissing(() => readFileSync(path, 'utf8'));
}

function jsonText(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}
