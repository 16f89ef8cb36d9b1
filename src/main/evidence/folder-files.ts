// What lies in the evidence folder, and which files the store names.
import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { join, resolve } from 'node:path';
import { atOnce, EVIDENCE_DIR, resolveEvidencePath, type SqlInteger, type Store } from '@orvane/store';

/** How the name of a slice ends while it is being written. */
const TEMPORARY_SUFFIX = '.pcapng.tmp';

export interface FolderFile {
  name: string;
  path: string;
  /** Whether it was never written to its end, or is being written just now. */
  isTemporary: boolean;
}

/** What is named like a slice, or only what is named like an unfinished one. Fails when the folder cannot be listed. */
export function folderFiles({ dataDir }: Store, which: 'all' | 'temporary' = 'all'): FolderFile[] {
  const folder = join(dataDir, EVIDENCE_DIR);
  return readdirSync(folder).flatMap((name) => {
    const isTemporary = name.endsWith(TEMPORARY_SUFFIX);
    const isWanted = isTemporary || (which === 'all' && name.endsWith('.pcapng'));
    return isWanted ? [{ name, path: join(folder, name), isTemporary }] : [];
  });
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

const PATHS_AT_ONCE = 2_000;

/** The keys of the files that a match names, and of the slices kept beside them. Each step reads some of them. */
export function* readNamedFiles(store: Store): Generator<void, Set<string>> {
  const stored = new Set<string>();
  for (const [table, column] of [
    ['evidence_files', 'path'],
    ['matches', 'evidence_path'],
  ]) {
    const page = store.driver.prepare<{ match_id: SqlInteger; path: string }>(
      `SELECT match_id, ${column} AS path FROM ${table} WHERE (match_id, ${column}) > (?, ?) AND ${column} IS NOT NULL
       ORDER BY match_id, ${column} LIMIT ${PATHS_AT_ONCE}`,
    );
    for (let last: [SqlInteger, string] | null = [-(2n ** 63n), '']; last !== null; ) {
      const rows = page.all(...last);
      for (const { path } of rows) stored.add(path);
      const end = rows[PATHS_AT_ONCE - 1];
      last = end ? [end.match_id, end.path] : null;
      yield;
    }
  }
  const named = new Set<string>();
  for (const path of stored) if (named.add(storedFileKey(store, path)).size % PATHS_AT_ONCE === 0) yield;
  return named;
}

export function namedFiles(store: Store): Set<string> {
  return atOnce(readNamedFiles(store));
}
