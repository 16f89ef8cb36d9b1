// Adds up what the evidence folder holds, for the diagnostics.
import { existsSync } from 'node:fs';
import type { EvidenceUsage, FileTotal } from '@orvane/shared';
import type { Store } from '@orvane/store';
import {
  type FolderFile,
  fileKey,
  folderFiles,
  namedFiles,
  regularFile,
  storedFileKey,
} from './folder-files.ts';
import { errorCode } from './slices.ts';

/** Null when the folder cannot be read. Fails when the store cannot. */
export function evidenceUsage(store: Store): EvidenceUsage | null {
  let files: FolderFile[] = [];
  try {
    files = folderFiles(store);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') return null;
  }
  const named = namedFiles(store);
  const listed = new Set(store.listPendingSlices().map(({ path }) => storedFileKey(store, path)));
  const usage: EvidenceUsage = {
    slices: nothing(),
    named: nothing(),
    listed: nothing(),
    unnamed: nothing(),
    temporary: nothing(),
    missing: 0,
  };
  const missing = new Set(named);
  for (const { path, isTemporary } of files) {
    const bytes = regularFile(path)?.size;
    if (bytes === undefined) continue;
    const key = fileKey(path);
    missing.delete(key);
    if (isTemporary) {
      add(usage.temporary, bytes);
    } else {
      add(usage.slices, bytes);
      add(usage[named.has(key) ? 'named' : listed.has(key) ? 'listed' : 'unnamed'], bytes);
    }
  }
  usage.missing = [...missing].filter((path) => !existsSync(path)).length;
  return usage;
}

function nothing(): FileTotal {
  return { files: 0, bytes: 0 };
}

function add(total: FileTotal, bytes: number): void {
  total.files += 1;
  total.bytes += bytes;
}
