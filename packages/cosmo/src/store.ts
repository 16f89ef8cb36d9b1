// The store of Cosmo Gate attempts: a database of its own, in a folder that nothing else reads.

import { join } from 'node:path';
import type { HeldFrame } from '@orvane/engine';
import type { FrameRetention } from '@orvane/shared';
import {
  type MigrationOutcome,
  migrateFile,
  migrateOwned,
  openDriver,
  StoreError,
  setForeignLogAside,
  utcNow,
} from '@orvane/store';
import { cosmoAccountKey } from './account.ts';
import { exactUid } from './battle-uid.ts';
import type { CosmoContext } from './context.ts';
import { eraseBoss, finishErase } from './erase.ts';
import { COSMO_DATABASE_FILE, makeLocalOnly } from './folder.ts';
import { readFrames } from './frames.ts';
import { health } from './health.ts';
import { infos, ingestInfo } from './infos.ts';
import { ingest } from './ingest.ts';
import { COSMO_MIGRATIONS } from './migrations.ts';
import { ingestOrphan } from './orphans.ts';
import { attempt, attemptCount, attempts } from './read/attempts.ts';
import { bosses } from './read/bosses.ts';
import { rederive } from './rederive.ts';
import { pruneFrames } from './retention.ts';
import { applySecureDelete, DEFAULT_COSMO_SETTINGS, readSettings, saveSettings } from './settings.ts';
import type { CosmoPruneResult, CosmoStoreSettings } from './types.ts';

export interface CosmoStoreOptions {
  dataDir: string;
  /** The identity key of this install, which the store of ranked matches keeps. */
  identityKey: Uint8Array;
  /** Settings that hold until the player saves others. */
  defaults?: Partial<CosmoStoreSettings>;
  /** Whether to wait a second for another program that has locked the database: true when it is left out. */
  isPatient?: boolean;
  now?: () => string;
}

export class CosmoStore {
  /** The folder that holds everything of this store. */
  readonly directory: string;
  readonly databasePath: string;
  /** What this open migrated. */
  readonly migrations: MigrationOutcome;
  /** The copy of the database that this open made before it migrated. */
  readonly preMigrationCopy: string | null;
  #context: CosmoContext | null;

  private constructor(
    directory: string,
    context: CosmoContext,
    migrations: MigrationOutcome,
    preMigrationCopy: string | null,
  ) {
    this.directory = directory;
    this.databasePath = context.databasePath;
    this.migrations = migrations;
    this.preMigrationCopy = preMigrationCopy;
    this.#context = context;
  }

  static open({
    dataDir,
    identityKey,
    defaults,
    isPatient = true,
    now = utcNow,
  }: CosmoStoreOptions): CosmoStore {
    const directory = makeLocalOnly(dataDir);
    const databasePath = join(directory, COSMO_DATABASE_FILE);
    setForeignLogAside(databasePath);
    const driver = openDriver(databasePath);
    const ready = () => {
      const { migrations, preMigrationCopy } = migrateOwned(
        driver,
        identityKey,
        () => migrateFile(driver, databasePath, COSMO_MIGRATIONS),
        'the Cosmo database',
      );
      const context: CosmoContext = {
        driver,
        databasePath,
        accountKey: cosmoAccountKey(identityKey),
        defaults: { ...DEFAULT_COSMO_SETTINGS, ...defaults },
        now,
      };
      finishErase(context);
      applySecureDelete(context, readSettings(context).secureDelete);
      return new CosmoStore(directory, context, migrations, preMigrationCopy);
    };
    try {
      return isPatient ? ready() : driver.withoutWaiting(ready);
    } catch (error) {
      driver.close();
      throw error;
    }
  }

  close(): void {
    this.#context?.driver.close();
    this.#context = null;
  }

  get #opened(): CosmoContext {
    if (this.#context === null) throw new StoreError('The Cosmo store is closed');
    return this.#context;
  }

  // ---- Operations. Each is described where its function is defined. ----

  #on<Args extends unknown[], Answer>(
    operation: (context: CosmoContext, ...args: Args) => Answer,
  ): (...args: Args) => Answer {
    return (...args) => operation(this.#opened, ...args);
  }

  // ---- What capture runs bring. ----

  readonly ingest = this.#on(ingest);
  readonly ingestInfo = this.#on(ingestInfo);
  readonly ingestOrphan = this.#on(ingestOrphan);

  /** Puts all that `work` records into one transaction. One by one, each record would wait for the disk. */
  inOneWrite(work: () => void): void {
    this.#opened.driver.transaction(work);
  }

  /** Runs `work`, which fails at once where another program has locked the database. */
  withoutWaiting<Result>(work: () => Result): Result {
    return this.#opened.driver.withoutWaiting(work);
  }

  // ---- What is stored. ----

  readonly bosses = this.#on(bosses);
  readonly attempts = this.#on(attempts);
  readonly attemptCount = this.#on(attemptCount);
  readonly attempt = this.#on(attempt);
  readonly infos = this.#on(infos);

  frames(battleUid: string | bigint): HeldFrame[] {
    return readFrames(this.#opened.driver, exactUid(battleUid));
  }

  // ---- Health, settings and upkeep. ----

  readonly health = this.#on(health);
  readonly settings = this.#on(readSettings);
  readonly setSettings = this.#on(saveSettings);
  readonly rederive = this.#on(rederive);
  readonly eraseBoss = this.#on(eraseBoss);

  /** By the player's own setting when no other retention is given. */
  pruneFrames(retention: FrameRetention = this.settings().retention, revision?: number): CosmoPruneResult {
    return pruneFrames(this.#opened, retention, revision);
  }
}
