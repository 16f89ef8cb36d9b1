// Applies the migrations that a database lacks: all of them, or none if one fails.
import type { SqliteDriver } from './driver.ts';
import { StoreError } from './errors.ts';
import { utcNow } from './instants.ts';
import { MIGRATIONS, type Migration } from './migrations.ts';

interface MigrationOptions {
  /** The migrations of the ranked store, unless others are given. */
  migrations?: readonly Migration[];
  /** The time that is stored with each applied migration. */
  now?: () => string;
  /** Called once with the newest applied id, only when something is pending and before anything runs. */
  beforeApply?: (current: number) => void;
}

export interface MigrationOutcome {
  /** The ids that this call ran, in order. */
  applied: number[];
  /** The newest id the database has applied now. */
  current: number;
}

export function applyMigrations(driver: SqliteDriver, options: MigrationOptions = {}): MigrationOutcome {
  const { migrations = MIGRATIONS, now = utcNow, beforeApply } = options;
  validate(migrations);
  const applied = appliedMigrations(driver);
  const current = applied.at(-1) ?? 0;
  const pending = pendingMigrations(migrations, applied, current);
  if (pending.length === 0) return { applied: [], current };
  if (driver.inTransaction()) {
    throw new StoreError(
      'Migrations must run outside a transaction (foreign keys cannot be suspended inside one)',
    );
  }
  beforeApply?.(current);
  return withoutForeignKeys(driver, () =>
    driver.transaction(() => {
      const record = driver.prepare('INSERT INTO migrations (id, applied_at) VALUES (?, ?)');
      for (const { id, sql } of pending) {
        driver.exec(sql);
        record.run(id, now());
      }
      checkForeignKeys(driver);
      return { applied: pending.map(({ id }) => id), current: pending.at(-1)!.id };
    }),
  );
}

/**
 * Fails unless each id is higher than the one before. If two branches each add a migration with the same id, one of the
 * two would never run.
 */
function validate(migrations: readonly Migration[]): void {
  let previous = 0;
  for (const { id } of migrations) {
    if (!Number.isInteger(id) || id <= previous) {
      throw new StoreError(
        `Migration ids must be strictly increasing positive integers; got ${id} after ${previous}`,
      );
    }
    previous = id;
  }
}

/** The ids of the migrations that a database has applied, in rising order. */
export function appliedMigrations(driver: SqliteDriver): number[] {
  driver.exec('CREATE TABLE IF NOT EXISTS migrations (id INTEGER PRIMARY KEY, applied_at TEXT NOT NULL)');
  return driver
    .prepare<{ id: number }>('SELECT id FROM migrations ORDER BY id')
    .all()
    .map(({ id }) => id);
}

/**
 * The migrations that the database still lacks. Fails if a newer Orvane wrote the database, or if an older migration
 * than its newest is missing.
 */
function pendingMigrations(
  migrations: readonly Migration[],
  applied: readonly number[],
  current: number,
): Migration[] {
  const latest = migrations.at(-1)?.id ?? 0;
  const known = new Set(migrations.map(({ id }) => id));
  const unknown = applied.find((id) => !known.has(id));
  if (unknown !== undefined) {
    throw new StoreError(
      `Database migration ${unknown} is unknown to this build (latest known is ${latest}); refusing to open a database written by a newer Orvane`,
      'migration-unknown',
      { migration: unknown, latest },
    );
  }
  const pending = migrations.filter(({ id }) => !applied.includes(id));
  const missing = pending.find(({ id }) => id < current);
  if (missing) {
    throw new StoreError(
      `Database applied migration ${current} but is missing migration ${missing.id}; refusing to open`,
      'migration-missing',
      { applied: current, missing: missing.id },
    );
  }
  return pending;
}

/**
 * Runs `work` with foreign keys off. A migration that rebuilds a table drops the old one, and SQLite would delete all
 * rows that refer to it.
 */
function withoutForeignKeys<Result>(driver: SqliteDriver, work: () => Result): Result {
  const enabled = foreignKeysEnabled(driver);
  driver.exec('PRAGMA foreign_keys = OFF');
  // SQLite ignores the switch within a transaction, which somebody may have begun without the driver's `transaction`.
  if (foreignKeysEnabled(driver)) {
    throw new StoreError(
      'Driver ignored PRAGMA foreign_keys = OFF; refusing to migrate with cascading deletes armed',
    );
  }
  try {
    return work();
  } finally {
    // Foreign keys that were off before stay off.
    if (enabled) driver.exec('PRAGMA foreign_keys = ON');
  }
}

export function foreignKeysEnabled(driver: SqliteDriver): boolean {
  return driver.prepare<{ foreign_keys: number }>('PRAGMA foreign_keys').get()?.foreign_keys === 1;
}

function checkForeignKeys(driver: SqliteDriver): void {
  const violations = driver
    .prepare<{ table: string; rowid: number | null }>('PRAGMA foreign_key_check')
    .all();
  const first = violations[0];
  if (first) {
    throw new StoreError(
      `Migration left ${violations.length} foreign key violation(s), first in ${first.table} row ${first.rowid}; rolled back`,
    );
  }
}
