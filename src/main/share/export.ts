// Exports matches to files that the player keeps, and writes beside each of them what evidence stands behind it.

import { basename } from 'node:path';
import {
  createEvidenceManifest,
  type EvidenceEntry,
  type ExportedPart,
  evidenceManifestPath,
  exportBundles,
  PartialExportError,
  writeEvidenceManifest,
} from '@orvane/share';
import {
  CodedError,
  type ExportedFile,
  type ExportResult,
  type ManifestOutcome,
  type ShareExportRequest,
} from '@orvane/shared';
import { evidenceOf } from './committed-evidence.ts';
import type { ShareContext } from './context.ts';
import { shareFailure } from './failures.ts';
import { countSkips } from './preview.ts';

/** An export that stops on its way answers with the files that it has written. */
export async function shareExport(
  context: ShareContext,
  path: string,
  { everything = false }: ShareExportRequest,
  signal?: AbortSignal,
): Promise<ExportResult> {
  const { store, chooser, log } = context;
  const file = basename(path);
  try {
    const keypair = context.keypair();
    const record = store.recordShare.bind(store);
    const options = { ...context, keypair, path, everything, record, signal };
    const { parts, skipped, unchanged } = await exportBundles(chooser, options);
    rememberShared(context, parts);
    const result = resultOf(await writeManifests(context, parts), parts);
    const { contributions, bytes, sha256 } = result;
    log('info', 'share.exported', {
      file,
      files: parts.length,
      contributions,
      bytes,
      sha256,
      unchanged,
      skipped: skipped.length,
      everything,
    });
    return { ...result, skipped: countSkips(skipped), unchanged };
  } catch (error) {
    if (error instanceof PartialExportError) return stopped(context, error);
    const words = shareFailure(error);
    log('warn', 'share.export-failed', { file, error: words.text });
    throw new CodedError(words, { cause: error });
  }
}

async function stopped(context: ShareContext, failure: PartialExportError): Promise<ExportResult> {
  const { parts, path, pathWritten: written, cause } = failure;
  rememberShared(context, parts);
  const error = shareFailure(cause);
  const fields = { file: basename(path), written, files: parts.length, error: error.text };
  context.log('warn', 'share.export-stopped', fields);
  const result = resultOf(await writeManifests(context, parts), parts);
  return {
    ...result,
    path: result.path ?? (written ? path : null),
    stopped: { path, written, error },
  };
}

function resultOf(files: ExportedFile[], parts: readonly ExportedPart[]): ExportResult {
  const sum = (numberOf: (file: ExportedFile) => number) =>
    files.reduce((total, file) => total + numberOf(file), 0);
  return {
    cancelled: false,
    path: files[0]?.path ?? null,
    contributions: sum(({ contributions }) => contributions),
    matchIds: parts.flatMap(({ written }) => [...written.digests.keys()]),
    bytes: sum(({ bytes }) => bytes),
    sha256: files.length === 1 ? files[0]!.sha256 : null,
    skipped: [],
    files,
  };
}

/** Without this memory, the next export sends the same matches again, which does no harm. */
function rememberShared({ store, log }: ShareContext, parts: readonly ExportedPart[]): void {
  for (const { written, record } of parts) {
    const { digests } = written;
    try {
      store.recordSharedContributions({ digests, shareId: record.id, sharedAt: record.exportedAt });
    } catch (error) {
      const { text } = shareFailure(error);
      const fields = { file: basename(written.path), contributions: digests.size, error: text };
      log('warn', 'share.remember-failed', fields);
    }
  }
}

// ---- The evidence beside each file. ----

async function writeManifests(
  context: ShareContext,
  parts: readonly ExportedPart[],
): Promise<ExportedFile[]> {
  const files: ExportedFile[] = [];
  for (const { written } of parts) {
    const { path, digests, bytes, sha256 } = written;
    const evidence = await writeManifest(context, written);
    files.push({ path, contributions: digests.size, bytes, sha256, evidence });
  }
  return files;
}

async function writeManifest(
  { store, log, now, keypair }: ShareContext,
  bundle: ExportedPart['written'],
): Promise<ManifestOutcome> {
  try {
    const matches = (await evidenceOf(store, bundle.digests.keys())).map(({ entry }) => entry);
    const createdAt = now().toISOString();
    const manifest = createEvidenceManifest({ keypair: keypair(), createdAt, bundle, matches });
    const path = evidenceManifestPath(bundle.path);
    writeEvidenceManifest(path, manifest);
    const count = (reason: EvidenceEntry['absent']) =>
      matches.filter(({ absent }) => absent === reason).length;
    const committed = count(null);
    const absent = {
      noSlice: count('no-slice'),
      missing: count('missing'),
      changed: count('changed'),
      unreadable: count('unreadable'),
    };
    log('info', 'share.evidence-written', { file: basename(path), committed, ...absent });
    return { path, committed, absent };
  } catch (cause) {
    const error = shareFailure(cause);
    log('warn', 'share.evidence-failed', { file: basename(bundle.path), error: error.text });
    return { path: null, committed: 0, absent: { noSlice: 0, missing: 0, changed: 0, unreadable: 0 }, error };
  }
}
