// Opens the store of attempts, and turns a failure into a reason that the page can show.
import { CosmoStore, type CosmoStoreOptions, type CosmoStoreSettings } from '@orvane/cosmo';
import type { CosmoStoreFailure } from '@orvane/shared';
import { StoreError } from '@orvane/store';
import type { LocalOnlyLog } from './log.ts';

/** What opening the store came to: a store, or why there is none. */
export interface CosmoOpened {
  store: CosmoStore | null;
  failure: CosmoStoreFailure | null;
}

interface OpenCosmoOptions extends Pick<CosmoStoreOptions, 'dataDir' | 'identityKey' | 'now'> {
  log: LocalOnlyLog;
}

/** Nothing is recorded or shown before the player says so. */
const COSMO_BUILD_DEFAULTS: Partial<CosmoStoreSettings> = { sectionEnabled: false, recording: false };

const OPEN_FAILURES: readonly string[] = [
  'identity-key-mismatch',
  'migration-unknown',
  'migration-missing',
  'pre-migration-copy',
] satisfies CosmoStoreFailure[];

export function openCosmo({ log: { log }, ...options }: OpenCosmoOptions): CosmoOpened {
  let store: CosmoStore | null = null;
  try {
    store = CosmoStore.open({ ...options, defaults: COSMO_BUILD_DEFAULTS });
    const migrations = store.migrations.applied.length;
    // Counts every row, so that most of what can be damaged shows here.
    const { attempts } = store.health();
    log('info', 'cosmo.opened', { migrations, attempts });
    return { store, failure: null };
  } catch (error) {
    store?.close();
    const failure = failureOf(error);
    log('error', 'cosmo.open-failed', { code: failure });
    return { store: null, failure };
  }
}

function failureOf(error: unknown): CosmoStoreFailure {
  const code = error instanceof StoreError ? error.code : null;
  return code !== null && OPEN_FAILURES.includes(code) ? (code as CosmoStoreFailure) : 'damaged';
}
