// Brings the files of a data pack into a folder of its own. What the data in use has already is copied.

import { readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { makeFolder, sha256Hex, syncFolder } from '@orvane/base';
import {
  listPackPaths,
  PACK_MANIFEST_FILE,
  PACK_REMOTE,
  type PackFile,
  type PackManifest,
  type PackSources,
  packDirSources,
  packSourceFile,
} from '@orvane/catalog';
import { CodedError, coded } from '@orvane/shared';
import { fetchSmallFile } from '../downloads/other-hosts.ts';
import { SIGNATURE_FILE } from './installed.ts';
import type { SignedManifest } from './manifest.ts';
import { packFault } from './self-check.ts';

const DOWNLOADS_AT_ONCE = 6;

interface PackInstall {
  /** Where packs are downloaded from, with its last "/". */
  base: string;
  folder: string;
  manifest: PackManifest;
  signed: SignedManifest;
  inUse: PackSources;
  signal: AbortSignal;
}

/** Leaves the whole pack in its folder, or fails with the reason for the player and leaves nothing. */
export async function installPack(install: PackInstall): Promise<void> {
  const { folder, manifest, signed } = install;
  // A download that was cut off may have left files here. Packs are counted from 1 up, so their numbers stay far from
  // "2026", as a player may call a folder of photos.
  await rm(folder, { recursive: true, force: true });
  makeFolder(dirname(folder));
  try {
    await takeFiles(install);
    await writeFile(join(folder, PACK_MANIFEST_FILE), signed.manifest, { flush: true });
    await writeFile(join(folder, SIGNATURE_FILE), signed.signature, { flush: true });
    const reason = packFault(folder, manifest);
    if (reason !== null) {
      throw new CodedError(coded('pack.selfCheck', { sequence: String(manifest.sequence), reason }));
    }
    syncFolder(folder);
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

async function takeFiles({ base, folder, manifest, inUse, signal }: PackInstall): Promise<void> {
  const owned = await filesByDigest(inUse);
  const sources = packDirSources(folder);
  const failed = new AbortController();
  const stop = AbortSignal.any([signal, failed.signal]);
  // All downloads take from this one iterator, so none takes a file twice.
  const files = manifest.files.values();
  const takeSome = async () => {
    for (const file of files) {
      stop.throwIfAborted();
      const own = owned.get(file.sha256);
      const bytes = own === undefined ? await download(base, file, stop) : await readFile(own);
      const path = packSourceFile(sources, file.path);
      makeFolders(folder, dirname(path));
      await writeFile(path, bytes, { flush: true });
    }
  };
  const runs = Array.from({ length: DOWNLOADS_AT_ONCE }, () =>
    takeSome().catch((error) => {
      // The first failure ends the other downloads, and is the one that is told.
      failed.abort(error);
    }),
  );
  await Promise.all(runs);
  stop.throwIfAborted();
}

async function filesByDigest(sources: PackSources): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  for (const path of listPackPaths(sources)) {
    const file = packSourceFile(sources, path);
    files.set(sha256Hex(await readFile(file)), file);
  }
  return files;
}

async function download(
  base: string,
  { path, sha256, bytes }: PackFile,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const answer = await fetchSmallFile(base + PACK_REMOTE.file(sha256), bytes, signal);
  if (answer.status !== 200) {
    throw new CodedError(coded('pack.file.status', { path, status: String(answer.status) }));
  }
  if (answer.bytes === null)
    throw new CodedError(coded('pack.file.tooLarge', { path, bytes: String(bytes) }));
  if (sha256Hex(answer.bytes) !== sha256) throw new CodedError(coded('pack.file.otherBytes', { path }));
  return answer.bytes;
}

/** Makes the folders from the pack's own down to `inner`. */
function makeFolders(pack: string, inner: string): void {
  if (inner !== pack) makeFolders(pack, dirname(inner));
  makeFolder(inner);
}
