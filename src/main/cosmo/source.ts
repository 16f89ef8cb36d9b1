// The service behind the page's Cosmo Gate screens. It owns the store of attempts, or the reason why none is open.
import type { ProtocolSchema } from '@orvane/capture';
import type { RaidLookup } from '@orvane/catalog';
import type { CosmoRederiveResult, CosmoStore } from '@orvane/cosmo';
import type { BattleLogRecord } from '@orvane/engine';
import type {
  BattleLogResult,
  CosmoAttemptDetail,
  CosmoAttemptsPage,
  CosmoAttemptsRequest,
  CosmoBossSummary,
  CosmoChange,
  CosmoEraseAnswer,
  CosmoEraseRequest,
  CosmoHealth,
  CosmoSettings,
  CosmoSettingsPatch,
  CosmoStoreFailure,
} from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import type { LocalOnlyLog } from './log.ts';
import type { CosmoSink } from './sink.ts';

/** What opening the store came to: a store, or why there is none. */
export interface CosmoOpened {
  store: CosmoStore | null;
  failure: CosmoStoreFailure | null;
}

export interface CosmoSourceOptions {
  opened: CosmoOpened;
  log: LocalOnlyLog;
  /** Null for a source without a folder. */
  dataDir: string | null;
  reopen: () => CosmoOpened;
  /** Whether old frames must stay for now, because the game's protocol may have changed. */
  drift: () => boolean;
  /** Milliseconds since 1970. */
  now?: () => number;
  /** Makes the token that confirms an erase. */
  token?: () => string;
  catalog?: () => CatalogView | null;
  /** The protocol generation of that version. */
  schema?: (version: string | null) => ProtocolSchema | null;
  /** Takes the place of reading an attempt's frames, for sample data. */
  fixtureLog?: (battleUid: string) => BattleLogRecord | null;
  raids: RaidLookup | null;
}

export interface RederiveOptions {
  schema: (version: string | null) => ProtocolSchema | null;
  batch: number;
  revision?: number;
}

/** Thrown by what would change a store that is not open. */
export class CosmoUnavailableError extends Error {
  override readonly name = 'CosmoUnavailableError';

  constructor() {
    super('The Cosmo store is not open');
  }
}

export interface CosmoSource {
  /** Takes the records of every capture run. */
  readonly sink: CosmoSink;

  bosses(): CosmoBossSummary[];
  attempts(request?: CosmoAttemptsRequest): CosmoAttemptsPage;
  attempt(battleUid: string): CosmoAttemptDetail | null;
  battleLog(battleUid: string): BattleLogResult;
  health(): CosmoHealth;
  settings(): CosmoSettings;
  setSettings(patch: CosmoSettingsPatch): CosmoSettings;
  erase(request: CosmoEraseRequest): CosmoEraseAnswer;

  /** Adds a listener for "cosmo:changed" and returns what removes it. */
  subscribe(listener: (change: CosmoChange) => void): () => void;
  /** Derives one batch of stored attempts again; null when no store is open. */
  rederive(options: RederiveOptions): CosmoRederiveResult | null;
  applyRetention(): void;
  close(): void;
}
