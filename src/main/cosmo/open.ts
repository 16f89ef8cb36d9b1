// Opens the store of attempts, and turns a failure into a reason that the page can show.
import { errorCode } from '@orvane/base';
import { CosmoStore, type CosmoStoreOptions, type CosmoStoreSettings } from '@orvane/cosmo';
import type { CosmoPassingFailure, CosmoStoreFailure } from '@orvane/shared';
import { StoreError } from '@orvane/store';
import { troubleOf } from '../words/record-trouble.ts';
import type { LocalOnlyLog } from './log.ts';

/** What opening the store came to: a store, or why there is none. */
export interface CosmoOpened {
  store: CosmoStore | null;
  failure: CosmoStoreFailure | null;
}

interface OpenCosmoOptions extends Pick<CosmoStoreOptions, 'dataDir' | 'identityKey' | 'now'> {
  log: LocalOnlyLog;
  /**
   * Why the last try failed; null for the first try. Later tries do not wait for other programs, and log only a new
   * reason.
   */
  lastFailure?: CosmoStoreFailure | null;
}

/** Nothing is recorded or shown before the player says so, even if the store's own defaults should change. */
const COSMO_BUILD_DEFAULTS: Partial<CosmoStoreSettings> = { sectionEnabled: false, recording: false };

/** What a store itself refuses to open for, by its own codes. */
const OPEN_FAILURES: readonly CosmoStoreFailure[] = [
  'identity-key-mismatch',
  'migration-unknown',
  'migration-missing',
  'pre-migration-copy',
];

export function openCosmo(options: OpenCosmoOptions): CosmoOpened {
  const { log, lastFailure = null, ...launch } = options;
  let store: CosmoStore | null = null;
  try {
    store = CosmoStore.open({
      ...launch,
      defaults: COSMO_BUILD_DEFAULTS,
      isPatient: lastFailure === null,
    });
    const migrations = store.migrations.applied.length;
    // Counts every row, so that most of what can be damaged shows here.
    const { attempts } = store.health();
    log.log('info', 'cosmo.opened', { migrations, attempts });
    return { store, failure: null };
  } catch (error) {
    store?.close();
    const failure = failureOf(error);
    if (failure !== lastFailure) log.log('error', 'cosmo.open-failed', { code: failure });
    return { store: null, failure };
  }
}

/** Why something failed that can be tried again later; null when it can't. */
export function passingFailure(error: unknown): CosmoPassingFailure | null {
  const code = errorCode(error);
  if (code === 'database-gone' || code === 'ENOENT') return 'database-gone';
  // A copy of the database that could not be made has its reason as the cause.
  const trouble = troubleOf(error instanceof StoreError ? error.cause : error);
  return trouble === 'damaged' ? null : trouble;
}

function failureOf(error: unknown): CosmoStoreFailure {
  const code = errorCode(error);
  return passingFailure(error) ?? OPEN_FAILURES.find((failure) => failure === code) ?? 'damaged';
}
