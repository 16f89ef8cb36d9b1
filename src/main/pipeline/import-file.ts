// Imports one capture file. It is read piece by piece, so that neither its size nor what it holds can fill the memory.

import { type FileHandle, open } from 'node:fs/promises';
import { basename } from 'node:path';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { errorMessage } from '@orvane/base';
import { type CodedMessage, coded, type ImportResult } from '@orvane/shared';
import { knownTrouble } from '../words/record-trouble.ts';
import type { PipelineContext } from './context.ts';
import { PipelineRun } from './run.ts';
import { RUN_WARNINGS_CAP, type RunRecord } from './run-record.ts';
import type { ImportOptions } from './types.ts';

/** How many chunks are read at once: one by one, reading takes four times as long. */
const CHUNKS_AT_ONCE = 16;
/** How often new matches are announced: each time, the screens read the store again. */
const TELL_EVERY_MS = 500;
const LOCK_PATIENCE_MS = 60_000;
/** How often an import tries again while another program holds the database. */
const LOCK_RETRY_MS = 250;

export async function importFile(
  context: PipelineContext,
  path: string,
  options: ImportOptions,
): Promise<ImportResult> {
  const { changes, cosmo, log } = context;
  const name = basename(path);
  log('info', 'import.started', { file: name });
  let file: FileHandle;
  try {
    file = await open(path);
  } catch (error) {
    log('error', 'import.unreadable', { file: name, error: errorMessage(error) });
    return answer(path, null, unreadable(error));
  }
  try {
    // The sink of this import, or else that of all imports, or else that of live captures.
    const sink = options.cosmoSink ?? cosmo.fileSink ?? cosmo.sink ?? null;
    const run = new PipelineRun(context, 'file', name, sink);
    const { failure, cutBytes } = await decode(context, run, file, options);
    const end = endOf(run, failure, cutBytes);
    const result = answer(path, run.record, end.fatal);
    log('info', 'import.finished', {
      file: name,
      bytes: run.record.bytes,
      matches: result.matches.length,
      warnings: result.warnings.length,
      fatal: end.reason,
      cutBytes,
    });
    return result;
  } finally {
    tellChanges(context);
    changes.follow();
    // The file was only read, so a failure to close it loses nothing.
    await file.close().catch(() => {});
  }
}

/**
 * Feeds the file to the run and finishes it. `failure` says why the file could not be read to its end; `cutBytes` is
 * the length of an unfinished block at its end.
 */
async function decode(
  context: PipelineContext,
  run: PipelineRun,
  file: FileHandle,
  { onProgress, lockPatienceMs = LOCK_PATIENCE_MS }: ImportOptions,
): Promise<{ failure: unknown; cutBytes: number }> {
  const { chunkBytes, importsEnd } = context;
  let patience = lockPatienceMs;
  const { writes } = run.record;
  const waitForStore = async () => {
    while (writes.areHeldUp && patience > 0 && !importsEnd.aborted) {
      await setTimeout(LOCK_RETRY_MS);
      patience -= LOCK_RETRY_MS;
      writes.flush();
    }
    writes.flushLast();
  };

  let failure: unknown = null;
  let told = performance.now();
  const room = new Uint8Array(chunkBytes * CHUNKS_AT_ONCE);
  try {
    const { size } = await file.stat();
    while (run.fatal === null && !importsEnd.aborted) {
      let piece: Uint8Array;
      try {
        const { bytesRead } = await file.read(room);
        piece = room.subarray(0, bytesRead);
      } catch (error) {
        failure = error;
        break;
      }
      if (piece.length === 0) break;
      for (let at = 0; at < piece.length; at += chunkBytes) {
        run.feed(piece.subarray(at, at + chunkBytes));
        // Other work has its turn: the page's requests and a live capture.
        await setImmediate();
        await waitForStore();
      }
      if (performance.now() - told > TELL_EVERY_MS) {
        tellChanges(context);
        told = performance.now();
      }
      onProgress?.(run.record.bytes, size);
    }
    // Read here, because `run.finish` below resets it.
    return { failure, cutBytes: run.chain.pcapng.pendingBytes };
  } finally {
    // When the application ends during an import, the open match is dropped: its rest may come later in the file, and
    // the next import reads it whole.
    if (!importsEnd.aborted) run.finish();
    await waitForStore();
  }
}

function tellChanges({ changes, drift }: PipelineContext): void {
  changes.flush();
  drift.refresh();
}

/** Whether the import came to a good end, and if not, why: for the player and for the log. */
function endOf(
  { fatal, chain }: PipelineRun,
  failure: unknown,
  cutBytes: number,
): { fatal: CodedMessage | null; reason: string | null } {
  const isCapture = chain.pcapng.stats.sections > 0;
  if (fatal !== null) {
    const told = isCapture ? coded('import.undecodable', { detail: fatal }) : coded('import.not-a-capture');
    return { fatal: told, reason: fatal };
  }
  if (failure !== null) return { fatal: unreadable(failure), reason: errorMessage(failure) };
  if (!isCapture) return { fatal: coded('import.no-section'), reason: 'no PCAPNG section header was found' };
  return { fatal: cutBytes > 0 ? coded('import.cut-short') : null, reason: null };
}

function unreadable(failure: unknown): CodedMessage {
  return coded('import.unreadable', { error: knownTrouble(failure) ?? errorMessage(failure) });
}

function answer(path: string, run: RunRecord | null, fatal: CodedMessage | null): ImportResult {
  const warnings = run?.warnings() ?? [];
  return {
    cancelled: false,
    path,
    matches: run?.results ?? [],
    warnings: fatal === null ? warnings : [fatal, ...warnings],
    ...(fatal === null ? {} : { fatal }),
    ...(warnings.length > RUN_WARNINGS_CAP ? { warningsCapped: true } : {}),
  };
}
