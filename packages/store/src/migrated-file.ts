// Prepares a database file for use: closes it to other users, turns on its log and migrates it, after making a copy.
import type { SqliteDriver } from './driver.ts';
import { applyMigrations, type MigrationOutcome } from './migration-runner.ts';
import type { Migration } from './migrations.ts';
import { keepPreMigrationCopy, restrictToOwner } from './pre-migration-copies.ts';

interface MigratedFile {
  /** What `migrateFile` has migrated. */
  migrations: MigrationOutcome;
  /** The path of the copy that was made before migrating; null when none was needed. */
  preMigrationCopy: string | null;
}

export function migrateFile(
  driver: SqliteDriver,
  path: string,
  migrations: readonly Migration[],
): MigratedFile {
  let preMigrationCopy: string | null = null;
  /**
   * Runs after the checks, so that a refused database stays as it is, and before the migrations: a log that they began
   * could lack the name by which `setForeignLogAside` knows it.
   */
  const ready = () => {
    restrictToOwner(path);
    driver.useLog();
  };
  const outcome = applyMigrations(driver, {
    migrations,
    beforeApply: (current) => {
      ready();
      if (current > 0) preMigrationCopy = keepPreMigrationCopy(driver, path, current);
    },
  });
  // `beforeApply` is called only when there is something to migrate.
  if (outcome.applied.length === 0) ready();
  return { migrations: outcome, preMigrationCopy };
}
