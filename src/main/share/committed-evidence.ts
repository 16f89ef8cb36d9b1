// Finds the capture behind a shared match, and whether it still is what was recorded. It stays on this computer.

import { setTimeout } from 'node:timers/promises';
import { errorCode } from '@orvane/base';
import { type EvidenceAbsence, type EvidenceEntry, sliceDigest } from '@orvane/share';
import { loadSlice, type Store } from '@orvane/store';

type EvidenceStore = Pick<Store, 'committedSlice'>;

interface EvidenceIo {
  readFile(path: string): Promise<Uint8Array>;
  wait(ms: number): Promise<unknown>;
}

interface CommittedEvidence {
  entry: EvidenceEntry;
  /** Null when there is no usable slice. */
  path: string | null;
}

/** The errors that Windows gives while another program has the file open. */
const BUSY_CODES = ['EBUSY', 'EPERM', 'EACCES'];
const RETRY_MS = 200;

const REAL_IO: EvidenceIo = { readFile: loadSlice, wait: setTimeout };

/** Of all matches of a bundle, one after the other. */
export async function evidenceOf(
  store: EvidenceStore,
  matchIds: Iterable<string>,
  signal?: AbortSignal,
): Promise<CommittedEvidence[]> {
  const found: CommittedEvidence[] = [];
  for (const matchId of matchIds) {
    signal?.throwIfAborted();
    found.push(await committedEvidence(store, matchId));
  }
  return found;
}

export async function committedEvidence(
  store: EvidenceStore,
  matchId: string,
  io: EvidenceIo = REAL_IO,
): Promise<CommittedEvidence> {
  const without = (absent: EvidenceAbsence): CommittedEvidence => {
    return { entry: { matchId, slice: null, absent }, path: null };
  };
  const recorded = store.committedSlice(matchId);
  if (recorded === null) return without('no-slice');
  const { path } = recorded;
  const bytes = await read(path, io);
  if (typeof bytes === 'string') return without(bytes);
  const slice = sliceDigest(bytes);
  // Some slices have no recorded size. Others have a size but no checksum, as they could not be read when they were
  // listed.
  if (recorded.bytes !== null) {
    const isSame = recorded.sha256 === null || recorded.sha256 === slice.sha256;
    if (recorded.bytes !== slice.bytes || !isSame) return without('changed');
  }
  return { entry: { matchId, slice, absent: null }, path };
}

async function read(path: string, io: EvidenceIo, isRetry = false): Promise<Uint8Array | EvidenceAbsence> {
  try {
    return await io.readFile(path);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return 'missing';
    if (isRetry || !BUSY_CODES.includes(code)) return 'unreadable';
  }
  await io.wait(RETRY_MS);
  return read(path, io, true);
}
