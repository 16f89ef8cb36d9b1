// Removes slices that stored matches no longer need, and none whose use is unknown.
import { unlinkSync } from 'node:fs';
import { basename } from 'node:path';
import { errorCode } from '@orvane/base';
import { evidenceNamed, matchOfSliceName, resolveEvidencePath, type Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';

/** What is "outside" is named as no slice is, and so none that Orvane may delete. */
type EvidenceRemoval = { outcome: 'removed' | 'missing' | 'outside' } | { outcome: 'failed'; code: string };

/**
 * Deletes a slice, or what was written of one (".tmp"), and never another file: the evidence folder may be a link to the
 * player's own captures.
 */
export function removeEvidenceFile(dataDir: string, stored: string): EvidenceRemoval {
  const path = resolveEvidencePath(dataDir, stored);
  if (matchOfSliceName(basename(path).replace(/\.tmp$/, '')) === undefined) return { outcome: 'outside' };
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
    return evidenceNamed(store, path);
  } catch {
    return true;
  }
}

/** Removes a slice; whether it was there and is gone now. */
export function removeSlice(store: Store, path: string, log: Log): boolean {
  const file = basename(path);
  const removal = removeEvidenceFile(store.dataDir, path);
  if (removal.outcome === 'outside') {
    log('warn', 'evidence.remove-skipped', { file, reason: 'not named as Orvane names slices' });
  } else if (removal.outcome === 'failed') {
    log('warn', 'evidence.remove-failed', { file, error: removal.code });
  }
  return removal.outcome === 'removed';
}

/** Removes a slice unless the store names it; whether it was there and is gone now. */
export function removeUnnamed(store: Store, path: string, log: Log): boolean {
  return !mayBeNamed(store, path) && removeSlice(store, path, log);
}
