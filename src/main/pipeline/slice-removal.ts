// Removes slices that stored matches no longer need, and none whose use is unknown.
import { unlinkSync } from 'node:fs';
import { basename } from 'node:path';
import { errorCode } from '@orvane/base';
import { evidenceNamed, matchOfSliceName, resolveEvidencePath, type Store } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';

/** "outside": the file is not named like a slice, so Orvane may not delete it. */
type EvidenceRemoval = { outcome: 'removed' | 'missing' | 'outside' } | { outcome: 'failed'; code: string };

/**
 * Deletes a slice, or one that was not written to its end (".tmp"), and never another file: the evidence folder may be
 * a link to the player's own captures.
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

/** Whether the store names a slice. When the store cannot tell, the slice counts as named, and stays. */
export function mayBeNamed(store: Store, path: string): boolean {
  try {
    return evidenceNamed(store, path);
  } catch {
    return true;
  }
}

/** Removes a slice. True when it was there and is gone now. */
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

/** Removes a slice unless the store names it. True when it was there and is gone now. */
export function removeUnnamed(store: Store, path: string, log: Log): boolean {
  return !mayBeNamed(store, path) && removeSlice(store, path, log);
}
