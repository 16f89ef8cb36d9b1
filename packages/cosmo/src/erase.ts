// Erases a boss so that nothing of its attempts is left on the disk.
import { readdirSync, rmSync, statfsSync } from 'node:fs';
import { dirname, join, parse } from 'node:path';
import { listForeignLogs, type SqliteDriver } from '@orvane/store';
import { wholeNumber } from './arguments.ts';
import type { CosmoContext } from './context.ts';
import { applySecureDelete, readSettings } from './settings.ts';
import type { CosmoBossErasure } from './types.ts';

/** The rows are deleted, but something that may still hold them could not be cleared away. */
export class EraseIncompleteError extends Error {
  override readonly name = 'EraseIncompleteError';
  readonly erased: CosmoBossErasure;

  constructor(erased: CosmoBossErasure, cause: unknown) {
    super('The boss was erased, but traces of it may be left on the disk', { cause });
    this.erased = erased;
  }
}

/** The setting that stands while something may still hold erased rows. */
const UNFINISHED = 'erase_unfinished';

export function eraseBoss(context: CosmoContext, raidGroup: number): CosmoBossErasure {
  const { driver } = context;
  wholeNumber('raidGroup', raidGroup);
  applySecureDelete(context, true);
  try {
    const deleted = driver.transaction(() => {
      driver.prepare("INSERT OR REPLACE INTO settings (key, value) VALUES (?, '1')").run(UNFINISHED);
      return deleteBoss(driver, raidGroup);
    });
    const { copies, failures } = clearTraces(context);
    const erased = { ...deleted, copies };
    if (failures.length > 0) throw new EraseIncompleteError(erased, failures[0]);
    return erased;
  } finally {
    applySecureDelete(context, readSettings(context).secureDelete);
  }
}

/** Clears away what an erase left. What still cannot go now is left for the next call. */
export function finishErase(context: CosmoContext): void {
  const { driver } = context;
  if (driver.prepare('SELECT 1 FROM settings WHERE key = ?').get(UNFINISHED) !== undefined)
    clearTraces(context);
}

/** Finished copies, and those that a killed process left, whoever has its id by now. */
function listCopies(databasePath: string): string[] {
  const { dir: folder, name: database } = parse(databasePath);
  return readdirSync(folder)
    .filter((name) => name.startsWith(`${database}.pre-migration-`))
    .map((name) => join(folder, name));
}

/** All of it is tried, whatever becomes of the others: the rows can't be asked for a second time. */
function clearTraces({ driver, databasePath }: CosmoContext): { copies: number; failures: unknown[] } {
  let copies = 0;
  const failures: unknown[] = [];
  const attempt = (work: () => void) => {
    try {
      work();
    } catch (error) {
      failures.push(error);
    }
  };
  for (const copy of listCopies(databasePath)) {
    attempt(() => {
      rmSync(copy, { force: true });
      copies += 1;
    });
  }
  for (const log of listForeignLogs(databasePath)) attempt(() => rmSync(log, { force: true }));
  attempt(() => {
    // First, since that alone may make the room for the rest.
    emptyLog(driver);
    rewrite(driver, databasePath);
    emptyLog(driver);
  });
  if (failures.length === 0)
    attempt(() => driver.prepare('DELETE FROM settings WHERE key = ?').run(UNFINISHED));
  return { copies, failures };
}

function deleteBoss(driver: SqliteDriver, raidGroup: number): Omit<CosmoBossErasure, 'copies'> {
  const deleted = (sql: string, ...params: number[]) => driver.prepare(sql).run(...params).changes;
  const ofBoss = 'SELECT battle_uid FROM cosmo_attempts WHERE raid_group = ?';
  deleted(`UPDATE cosmo_info SET after_battle_uid = NULL WHERE after_battle_uid IN (${ofBoss})`, raidGroup);
  const infos = deleted(
    'DELETE FROM cosmo_info WHERE id IN (SELECT info_id FROM cosmo_info_records WHERE raid_group = ?)',
    raidGroup,
  );
  const orphans = deleted(
    `DELETE FROM cosmo_orphans WHERE raid_group = ? OR battle_uid IN (${ofBoss})`,
    raidGroup,
    raidGroup,
  );
  const attempts = deleted('DELETE FROM cosmo_attempts WHERE raid_group = ?', raidGroup);
  return { attempts, infos, orphans };
}

function rewrite(driver: SqliteDriver, databasePath: string): void {
  const { bytes } = driver
    .prepare<{ bytes: number }>(
      'SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size',
    )
    .get()!;
  const { bavail, bsize } = statfsSync(dirname(databasePath));
  const free = bavail * bsize;
  // Trying it would fill the disk each time. Some network drives tell of no room at all.
  if (free > 0 && free < bytes) throw new Error('no room to write the database anew');
  driver.exec('VACUUM');
}

/** The log beside the database still holds pages as they were before. */
function emptyLog(driver: SqliteDriver): void {
  if (!driver.renewLog('TRUNCATE')) throw new Error('another program is reading the database');
}
