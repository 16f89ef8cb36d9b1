// Deletes the evidence slices that the player no longer wants to keep, and files of the folder that nothing names.
import { win32 } from 'node:path';
import { atOnce } from '@orvane/capture';
import type { RetentionPolicy } from '@orvane/shared';
import type { SqlInteger, Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';
import {
  type FolderFile,
  fileKey,
  folderFiles,
  namedFiles,
  regularFile,
  storedFileKey,
} from './folder-files.ts';
import { isUnrecoverable } from './pending-slices.ts';
import { type EvidenceRemoval, fileErrorText, removeEvidenceFile } from './slices.ts';

const DAY_MS = 86_400_000;
/** A younger file that nothing names may still be in the making. */
const UNNAMED_MIN_AGE_MS = DAY_MS;
/** A clock this far ahead of the newest match is taken for wrong. */
const CLOCK_AHEAD_MAX_MS = 365 * DAY_MS;
const UNIDENTIFIED_PREFIX = 'unidentified-';

interface RetentionOptions {
  /** Whether the traffic does not fit the protocol just now: nothing is deleted then. */
  drift?: boolean;
}

interface Retention {
  store: Store;
  mode: RetentionPolicy['mode'];
  log: Log;
}

/** A slice that counts for the policy. */
interface CountedSlice {
  matchId: SqlInteger;
  /** As it is stored. */
  path: string;
  /** Not a number when the time cannot be read. */
  recordedMs: number;
  /** Whether nobody has read the match's fight in it yet. */
  isUnread: boolean;
}

interface UnnamedFile extends FolderFile {
  /** The path under which it is listed as a slice that no later protocol can help. */
  pending: string | null;
}

/** Gives the number of slices that went. Never fails. */
export function applyEvidenceRetention(
  store: Store,
  policy: RetentionPolicy,
  log: Log,
  nowMs = Date.now(),
  options: RetentionOptions = {},
): number {
  return atOnce(retainEvidence(store, policy, log, nowMs, options));
}

/** As `applyEvidenceRetention`, in two steps: the slices of matches, and the files that nothing names. */
export function* retainEvidence(
  store: Store,
  policy: RetentionPolicy,
  log: Log,
  nowMs: number,
  { drift = false }: RetentionOptions,
): Generator<void, number> {
  const { mode } = policy;
  const retention: Retention = { store, mode, log };
  let removed = 0;
  try {
    const counted = mode === 'keep-all' ? [] : countedSlices(store);
    const plausibleMs = plausibleNow(counted, nowMs);
    const retired = retiredSlices(counted, policy, plausibleMs);
    const cutoff = sweepCutoff(counted, policy, plausibleMs);
    if (retired.length > 0 && !drift) {
      // Before anybody else has a turn, who could store such a match anew.
      store.driver.transaction(() => {
        for (const slice of retired) if (retire(retention, slice)) removed += 1;
      });
    }
    yield;
    const unnamed = unnamedFiles(store, cutoff, nowMs - UNNAMED_MIN_AGE_MS);
    if (drift) {
      // What no longer fits the protocol may need its slices once a newer one is there.
      const due = retired.length + unnamed.length;
      if (due > 0) log('info', 'evidence.retention-paused', { reason: 'drift', mode, due });
      return 0;
    }
    for (const file of unnamed) if (sweep(retention, file)) removed += 1;
  } catch (error) {
    log('warn', 'evidence.retention-failed', { error: fileErrorText(error) });
  }
  return removed;
}

// ---- What is to go. ----

/** Newest first. The slices of held matches stay out of it: they may decode one day. */
function countedSlices({ driver }: Store): CountedSlice[] {
  return driver
    .prepare<{ match_id: SqlInteger; path: string; recorded_at: string; is_unread: number }>(
      `SELECT match_id, path, recorded_at, path = evidence_path AND state IS NULL AS is_unread
       FROM evidence_files JOIN matches USING (match_id) LEFT JOIN match_fight_state USING (match_id)
       WHERE status <> 'held' ORDER BY recorded_at DESC, match_id DESC, path DESC`,
    )
    .all()
    .map(({ match_id, path, recorded_at, is_unread }) => {
      return { matchId: match_id, path, recordedMs: Date.parse(recorded_at), isUnread: is_unread === 1 };
    });
}

/**
 * With a clock set far into the future, every slice would be too old. Age then counts from the newest match, whose id
 * carries the time of the game's server.
 */
function plausibleNow(counted: readonly CountedSlice[], nowMs: number): number {
  let newest = 0;
  for (const { matchId, recordedMs } of counted) {
    const serverMs = Number(BigInt(matchId) >> 32n) * 1000 || recordedMs;
    const storedMs = Math.min(serverMs, recordedMs);
    if (storedMs > newest) newest = storedMs;
  }
  return newest > 0 && nowMs - newest > CLOCK_AHEAD_MAX_MS ? newest : nowMs;
}

/** A slice that nobody has read stays for the pass that does. */
function retiredSlices(
  counted: readonly CountedSlice[],
  { mode, days, count }: RetentionPolicy,
  nowMs: number,
): CountedSlice[] {
  const oldest = nowMs - days * DAY_MS;
  const due =
    mode === 'keep-count' ? counted.slice(count) : counted.filter(({ recordedMs }) => recordedMs < oldest);
  return due.filter(({ isUnread }) => !isUnread);
}

/** The time before which files that nothing names go too; null while the policy has nothing to say about them. */
function sweepCutoff(
  counted: readonly CountedSlice[],
  { mode, days, count }: RetentionPolicy,
  nowMs: number,
): number | null {
  if (mode === 'keep-all') return null;
  const oldestKept = mode === 'keep-days' ? nowMs - days * DAY_MS : counted[count - 1]?.recordedMs;
  if (oldestKept === undefined || Number.isNaN(oldestKept)) return null;
  return Math.min(oldestKept, nowMs - UNNAMED_MIN_AGE_MS);
}

/** The files that nothing names and that are old enough to go; without a cutoff only those never written to their end. */
function unnamedFiles(store: Store, cutoff: number | null, temporaryCutoff: number): UnnamedFile[] {
  const files = filesOrNone(store, cutoff === null ? 'temporary' : 'all');
  if (files.length === 0) return [];
  const named = namedFiles(store);
  const lostStarts = new Map<string, string>();
  for (const pending of store.listPendingSlices()) {
    const key = storedFileKey(store, pending.path);
    if (isUnrecoverable(pending)) lostStarts.set(key, pending.path);
    else named.add(key);
  }
  return files.flatMap((file) => {
    const { name, path, isTemporary } = file;
    const key = fileKey(path);
    const pending = lostStarts.get(key) ?? null;
    const isUnlisted = name.startsWith(UNIDENTIFIED_PREFIX) && pending === null;
    if (named.has(key) || (isUnlisted && !isTemporary)) return [];
    const modifiedMs = regularFile(path)?.mtimeMs ?? Number.POSITIVE_INFINITY;
    return modifiedMs < (isTemporary ? temporaryCutoff : cutoff!) ? [{ ...file, pending }] : [];
  });
}

function filesOrNone(store: Store, which: 'all' | 'temporary'): FolderFile[] {
  try {
    return folderFiles(store, which);
  } catch {
    // A folder that is not there, or cannot be listed, has nothing to delete.
    return [];
  }
}

// ---- Deleting. ----

/** Deletes a slice and the store's word that it exists. */
function retire(retention: Retention, { matchId, path }: CountedSlice): boolean {
  const { store, mode, log } = retention;
  const outcome = remove(retention, path, 'evidence.retire-failed');
  if (outcome === 'failed') return false;
  store.driver.prepare('DELETE FROM evidence_files WHERE match_id = ? AND path = ?').run(matchId, path);
  store.driver
    .prepare('UPDATE matches SET evidence_path = NULL WHERE match_id = ? AND evidence_path = ?')
    .run(matchId, path);
  const file = win32.basename(path);
  if (outcome === 'outside') {
    log('warn', 'evidence.retired', { file, mode, deleted: false, reason: 'outside the data directory' });
  } else {
    log('info', 'evidence.retired', { file, mode });
  }
  return true;
}

function sweep(retention: Retention, { name, path, pending }: UnnamedFile): boolean {
  const { store, mode, log } = retention;
  const outcome = remove(retention, path, 'evidence.sweep-failed');
  if (outcome !== 'failed' && pending !== null) store.forgetPendingSlice(pending);
  if (outcome !== 'removed') return false;
  log('info', 'evidence.swept', { file: name, mode });
  return true;
}

/** The files whose failed removal was told, for as long as their store is open. */
const toldFailures = new WeakMap<Store, Set<string>>();

/** Tries at every run; a failure is told once. */
function remove(
  { store, mode, log }: Retention,
  path: string,
  failedEvent: string,
): EvidenceRemoval['outcome'] {
  const told = toldFailures.getOrInsertComputed(store, () => new Set());
  const key = storedFileKey(store, path);
  const removal = removeEvidenceFile(store.dataDir, path);
  if (removal.outcome !== 'failed') {
    told.delete(key);
  } else if (!told.has(key)) {
    told.add(key);
    log('warn', failedEvent, { file: win32.basename(path), mode, error: removal.code });
  }
  return removal.outcome;
}
