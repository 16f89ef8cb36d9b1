// The copies of a database that are kept beside it before it is migrated, for the player to restore by hand.

import { chmodSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join, parse } from 'node:path';
import { errorMessage, renameRetrying, syncFile, syncFolder } from '@orvane/base';
import type { SqliteDriver } from './driver.ts';
import { StoreError } from './errors.ts';

interface PreMigrationCopy {
  path: string;
  /** The newest migration the database had applied when the copy was made. */
  migration: number;
}

const PRE_MIGRATION_COPIES_KEPT = 2;

/** Copies the database as it stands at migration `current` and gives the copy's path. */
export function keepPreMigrationCopy(driver: SqliteDriver, databasePath: string, current: number): string {
  const folder = dirname(databasePath);
  const name = `${stemOf(databasePath)}.pre-migration-${current}`;
  const copy = join(folder, `${name}.sqlite`);
  const partial = join(folder, `${name}.partial.sqlite`);
  const unfinished = [partial, `${partial}-journal`];
  try {
    for (const left of unfinished) rmSync(left, { force: true });
    driver.prepare('VACUUM INTO ?').run(partial);
    restrictToOwner(partial);
    syncFile(partial);
    renameRetrying(partial, copy);
    syncFolder(folder);
  } catch (error) {
    unfinished.forEach(removeQuietly);
    const reason = errorMessage(error);
    throw new StoreError(
      `Could not keep a copy of the database before migrating it from migration ${current} (${reason}); nothing was migrated`,
      'pre-migration-copy',
      { migration: current, reason },
      { cause: error },
    );
  }
  // The new copy always stays, even if copies of newer databases lie beside it because the player restored an older
  // one.
  const others = listPreMigrationCopies(databasePath).filter((other) => other.path !== copy);
  for (const other of others.slice(PRE_MIGRATION_COPIES_KEPT - 1)) removeQuietly(other.path);
  return copy;
}

/** The copies beside a database, that of the highest migration first. */
export function listPreMigrationCopies(databasePath: string): PreMigrationCopy[] {
  const folder = dirname(databasePath);
  const prefix = `${stemOf(databasePath)}.pre-migration-`;
  const copies: PreMigrationCopy[] = [];
  for (const name of namesIn(folder)) {
    const migration = name.startsWith(prefix) && /^([0-9]+)\.sqlite$/.exec(name.slice(prefix.length))?.[1];
    if (migration) copies.push({ path: join(folder, name), migration: Number(migration) });
  }
  return copies.sort((a, b) => b.migration - a.migration);
}

/** The name of a database file without its extension. */
function stemOf(databasePath: string): string {
  return parse(databasePath).name;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // A folder that cannot be read has no copies to show.
    return [];
  }
}

/** Closes a file to other users: a data directory that the player has made may be open to them. */
export function restrictToOwner(path: string): void {
  if (process.platform === 'win32') return;
  try {
    chmodSync(path, 0o600);
  } catch {
    // A file system without modes is no reason to stop.
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // One file too many does no harm. The next migration tries again to delete it.
  }
}
