// Removes slices that stored matches no longer need, and none whose use is unknown.
import { unlinkSync } from 'node:fs';
import { basename } from 'node:path';
import { errorCode } from '@orvane/base';
import { evidenceNamed, isInsideEvidenceDir, resolveEvidencePath, type Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';

export type EvidenceRemoval =
  { outcome: 'removed' | 'missing' | 'outside' } | { outcome: 'failed'; code: string };

/** Deletes a slice; never a file outside the evidence folder, whatever path a database names. */
export function removeEvidenceFile(dataDir: string, stored: string): EvidenceRemoval {
  const path = resolveEvidencePath(dataDir, stored);
  if (!isInsideEvidenceDir(dataDir, path)) return { outcome: 'outside' };
  try {
    unlinkSync(path);
    return { outcome: 'removed' };
  } catch (error) {
    const code = errorCode(error);
    return code === 'ENOENT' ? { outcome: 'missing' } : { outcome: 'failed', code };
  }
}

/** Whether the store names a slice. One of which nothing is known counts as named, and so stays. */
export function mayBeNamed(store: Store, path: string): boolean {
  try {
    return evidenceNamed(store, store.dataDir, path);
  } catch {
    return true;
  }
}

/** Removes a slice; whether it was there and is gone now. */
export function removeSlice(store: Store, path: string, log: Log): boolean {
  const file = basename(path);
  const removal = removeEvidenceFile(store.dataDir, path);
  if (removal.outcome === 'outside') {
    log('warn', 'evidence.remove-skipped', { file, reason: 'outside the data directory' });
  } else if (removal.outcome === 'failed') {
    log('warn', 'evidence.remove-failed', { file, error: removal.code });
  }
  return removal.outcome === 'removed';
}

/** Removes a slice unless the store names it; whether it was there and is gone now. */
export function removeUnnamed(store: Store, path: string, log: Log): boolean {
  return !mayBeNamed(store, path) && removeSlice(store, path, log);
}
