// What lies in the evidence folder, and which files the store names.
import { lstatSync, opendirSync, type Stats } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import {
  EVIDENCE_DIR,
  type PendingSlice,
  resolveEvidencePath,
  type SqlInteger,
  type Store,
} from '@orvane/store';

/** How the name of a slice ends while it is being written. */
const TEMPORARY_SUFFIX = '.pcapng.tmp';

export interface FolderFile {
  name: string;
  path: string;
  /** Whether it was never written to its end, or is being written just now. */
  isTemporary: boolean;
}

const NAMES_AT_ONCE = 512;

/**
 * What is named like a slice, or only what is named like an unfinished one; some names in each step. Fails when the
 * folder cannot be listed.
 */
export function* readFolderFiles(
  { dataDir }: Store,
  which: 'all' | 'temporary' = 'all',
): Generator<void, FolderFile[]> {
  const path = join(dataDir, EVIDENCE_DIR);
  using folder = opendirSync(path, { bufferSize: NAMES_AT_ONCE });
  const files: FolderFile[] = [];
  let seen = 0;
  for (let entry = folder.readSync(); entry !== null; entry = folder.readSync()) {
    const { name } = entry;
    const isTemporary = name.endsWith(TEMPORARY_SUFFIX);
    const isWanted = isTemporary || (which === 'all' && name.endsWith('.pcapng'));
    if (isWanted) files.push({ name, path: join(path, name), isTemporary });
    if (++seen % NAMES_AT_ONCE === 0) yield;
  }
  return files;
}

/** Null for what is no regular file, or cannot be looked at because it has just gone. */
export function regularFile(path: string): Stats | null {
  try {
    const stats = lstatSync(path);
    return stats.isFile() ? stats : null;
  } catch {
    return null;
  }
}

/** One text for each file. */
export function fileKey(path: string): string {
  const full = resolve(path);
  return process.platform === 'win32' ? full.toLowerCase() : full;
}

/** The key of the file that a stored path leads to. */
export function storedFileKey({ dataDir }: Store, stored: string): string {
  return fileKey(resolveEvidencePath(dataDir, stored));
}

const MATCHES_AT_ONCE = 2_000;
/** Names a file that has the same key on every system. */
const SLICE_PATH = new RegExp(`^${EVIDENCE_DIR}/[0-9]+\\.pcapng$`);

/** The keys of the files that a match names, and of the slices kept beside them: those of some matches in each step. */
export function* readNamedFiles(store: Store): Generator<void, Set<string>> {
  const { driver } = store;
  const named = new Set<string>();
  const folder = fileKey(join(store.dataDir, EVIDENCE_DIR)) + sep;
  // Nearly every path is a slice in the folder, and there is one for each match.
  const keyOf = (path: string) =>
    SLICE_PATH.test(path) ? folder + path.slice(EVIDENCE_DIR.length + 1) : storedFileKey(store, path);
  const ending = driver.prepare<{ match_id: SqlInteger }>(
    `SELECT match_id FROM matches WHERE match_id > ? ORDER BY match_id LIMIT 1 OFFSET ${MATCHES_AT_ONCE - 1}`,
  );
  const paths = driver.prepare<{ path: string }>(
    `SELECT path FROM evidence_files WHERE match_id > ?1 AND match_id <= ?2 UNION
     SELECT evidence_path FROM matches WHERE match_id > ?1 AND match_id <= ?2 AND evidence_path IS NOT NULL`,
  );
  for (let from: SqlInteger = -LAST_ID; from !== LAST_ID; yield) {
    const to: SqlInteger = ending.get(from)?.match_id ?? LAST_ID;
    for (const { path } of paths.all(from, to)) named.add(keyOf(path));
    from = to;
  }
  return named;
}

/** The slices that are listed for decoding, by the keys of their files: those of some slices in each step. */
export function* readListedFiles(store: Store): Generator<void, Map<string, PendingSlice>> {
  const listed = new Map<string, PendingSlice>();
  for (const slice of yield* store.readPendingSlices()) {
    listed.set(storedFileKey(store, slice.path), slice);
    if (listed.size % MATCHES_AT_ONCE === 0) yield;
  }
  return listed;
}

/** Every match id lies between this one and its negative. */
const LAST_ID = 2n ** 63n - 1n;
