// Erases a boss so that nothing of its attempts is left on the disk. When a trace cannot be removed yet, erasing fails,
// and the next start removes it.
import { readdirSync, rmSync } from 'node:fs';
import { join, parse } from 'node:path';
import { getSetting, listForeignLogs, type SqliteDriver, StoreError, setSetting } from '@orvane/store';
import type { CosmoContext } from './context.ts';
import { applySecureDelete, readSettings } from './settings.ts';
import type { CosmoBossErasure } from './types.ts';

/** This setting exists as long as a file may still hold erased rows. */
const UNFINISHED = 'erase_unfinished';

export function eraseBoss(context: CosmoContext, raidGroup: number): CosmoBossErasure {
  const { driver } = context;
  // Deleted rows are overwritten at once, even if what follows fails.
  applySecureDelete(context, true);
  try {
    const deleted = driver.transaction(() => {
      setSetting(context, UNFINISHED, '1');
      return deleteBoss(driver, raidGroup);
    });
    return { ...deleted, copies: clearTraces(context) };
  } finally {
    applySecureDelete(context, readSettings(context).secureDelete);
  }
}

/** Clears away what an earlier erase had to leave, on a full disk for example. */
export function finishErase(context: CosmoContext): void {
  if (getSetting(context, UNFINISHED) === null) return;
  try {
    clearTraces(context);
  } catch {
    // The setting still exists, so the next start tries again.
  }
}

/** Removes all that may still hold erased rows. Returns how many copies of the database were removed. */
function clearTraces({ driver, databasePath }: CosmoContext): number {
  for (const log of listForeignLogs(databasePath)) rmSync(log, { force: true });
  const copies = listCopies(databasePath);
  for (const copy of copies) rmSync(copy, { force: true });
  driver.exec('VACUUM');
  // The log beside the database holds pages as they were before, for as long as another program reads them.
  if (!driver.emptyLog()) throw new StoreError('Another program still reads what was erased');
  driver.prepare('DELETE FROM settings WHERE key = ?').run(UNFINISHED);
  return copies.length;
}

/**
 * The copies that were made before migrations, also one that a killed process left unfinished, which
 * `listPreMigrationCopies` passes over.
 */
function listCopies(databasePath: string): string[] {
  const { dir: folder, name: database } = parse(databasePath);
  return readdirSync(folder)
    .filter((name) => name.startsWith(`${database}.pre-migration-`))
    .map((name) => join(folder, name));
}

function deleteBoss(driver: SqliteDriver, raidGroup: number): Omit<CosmoBossErasure, 'copies'> {
  const run = (sql: string) => driver.prepare(sql).run(raidGroup).changes;
  const ofBoss = 'SELECT battle_uid FROM cosmo_attempts WHERE raid_group = ?1';
  const infosOfBoss = 'SELECT info_id FROM cosmo_info_records WHERE raid_group = ?1';
  run(`UPDATE cosmo_info SET after_battle_uid = NULL WHERE after_battle_uid IN (${ofBoss})`);
  const infos = run(`DELETE FROM cosmo_info WHERE id IN (${infosOfBoss})`);
  const orphans = run(`DELETE FROM cosmo_orphans WHERE raid_group = ?1 OR battle_uid IN (${ofBoss})`);
  const attempts = run('DELETE FROM cosmo_attempts WHERE raid_group = ?1');
  return { attempts, infos, orphans };
}
