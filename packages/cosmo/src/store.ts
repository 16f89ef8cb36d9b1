// The store of Cosmo Gate attempts: a database of its own, in a folder that nothing else reads.
import type { HeldFrame, PveAttempt, PveInfo, PveOrphan } from '@orvane/engine';
import type {
  CosmoAttemptFilter,
  CosmoAttemptSummary,
  CosmoAttemptsOptions,
  CosmoBossErasure,
  CosmoBossLine,
  CosmoInfoEntry,
  CosmoIngestResult,
  CosmoPruneResult,
  CosmoRecordStatus,
  CosmoStoredAttempt,
  CosmoStoreHealth,
  CosmoStoreSettings,
} from './types.ts';

export interface CosmoStoreOptions {
  dataDir: string;
  /** The install's, as the store of ranked matches keeps it. */
  identityKey: Uint8Array;
  /** Settings that hold until the player saves others. */
  defaults?: Partial<CosmoStoreSettings>;
  now?: () => string;
}

export interface CosmoStore {
  readonly directory: string;
  readonly databasePath: string;
  readonly isOpen: boolean;
  close(): void;

  ingest(attempt: PveAttempt): CosmoIngestResult;
  ingestInfo(info: PveInfo): CosmoRecordStatus;
  ingestOrphan(orphan: PveOrphan): CosmoRecordStatus;

  bosses(): CosmoBossLine[];
  attempts(options?: CosmoAttemptsOptions): CosmoAttemptSummary[];
  attemptCount(filter?: CosmoAttemptFilter): number;
  attempt(battleUid: string | bigint): CosmoStoredAttempt | null;
  frames(battleUid: string | bigint): HeldFrame[];
  infos(options?: { limit?: number }): CosmoInfoEntry[];

  health(): CosmoStoreHealth;
  settings(): CosmoStoreSettings;
  setSettings(change: Partial<CosmoStoreSettings>): CosmoStoreSettings;

  pruneFrames(): CosmoPruneResult;
  eraseBoss(raidGroup: number): CosmoBossErasure;
  /** Closes this store and gives an empty one with the same settings. */
  eraseAll(): CosmoStore;
}
