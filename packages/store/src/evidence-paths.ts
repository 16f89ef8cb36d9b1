// How the path of an evidence slice is stored and found again, also after the data directory has moved.
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { SqliteDriver } from './driver.ts';

/** The folder of the evidence slices inside the data directory. */
export const EVIDENCE_DIR = 'evidence';

/** Whether a path is absolute by the rules of either platform, so that a stored one is known on the other too. */
function absolute(file: string): boolean {
  return /^(?:[/\\]|[A-Za-z]:[/\\])/.test(file);
}

export function isInsideEvidenceDir(
  dataDir: string,
  file: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const { resolve, sep } = pathRules(platform);
  const folder = resolve(dataDir, EVIDENCE_DIR) + sep;
  const full = resolve(dataDir, file);
  return platform === 'win32' ? full.toLowerCase().startsWith(folder.toLowerCase()) : full.startsWith(folder);
}

/** The form in which a path is stored: "evidence/..." for a file in the evidence folder, else the path itself. */
export function storedEvidencePath(
  dataDir: string,
  file: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (!absolute(file) || !isInsideEvidenceDir(dataDir, file, platform)) return file;
  const { relative, resolve, sep } = pathRules(platform);
  const below = relative(resolve(dataDir, EVIDENCE_DIR), resolve(dataDir, file));
  return [EVIDENCE_DIR, ...below.split(sep)].join('/');
}

/** The path to open for a stored one. Whether the file exists is not looked at. */
export function resolveStoredEvidencePath(dataDir: string, stored: string): string {
  return absolute(stored) ? stored : path.join(dataDir, stored);
}

/** As `resolveStoredEvidencePath`, but an absolute path whose file is gone is looked for in the evidence folder. */
export function resolveEvidencePath(dataDir: string, stored: string): string {
  const resolved = resolveStoredEvidencePath(dataDir, stored);
  if (resolved !== stored || existsSync(resolved)) return resolved;
  const moved = path.join(dataDir, EVIDENCE_DIR, path.win32.basename(stored));
  return existsSync(moved) ? moved : resolved;
}

/** The file to read for a stored path. One that leads out of the evidence folder only lends its last name. */
export function sliceFile(dataDir: string, stored: string): string {
  const resolved = resolveStoredEvidencePath(dataDir, stored);
  if (isInsideEvidenceDir(dataDir, resolved)) return resolved;
  return path.join(dataDir, EVIDENCE_DIR, path.win32.basename(stored));
}

/** Whether the store still names a slice file, as a match's slice or as one kept beside it. */
export function evidenceNamed(store: { driver: SqliteDriver }, dataDir: string, file: string): boolean {
  const stored = storedEvidencePath(dataDir, file);
  const named = store.driver.prepare(
    `SELECT 1 FROM evidence_files WHERE path = ?
     UNION ALL SELECT 1 FROM matches WHERE evidence_path = ?
     LIMIT 1`,
  );
  return named.get(stored, stored) !== undefined;
}

function pathRules(platform: NodeJS.Platform): typeof path.posix {
  return platform === 'win32' ? path.win32 : path.posix;
}
