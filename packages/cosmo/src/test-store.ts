// A store in a folder of its own, for tests.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDriver } from '@orvane/store';
import { CosmoStore, type CosmoStoreOptions } from './store.ts';

export const IDENTITY_KEY = Uint8Array.from({ length: 32 }, (_, index) => index);

export function openTestStore(options: Partial<Omit<CosmoStoreOptions, 'dataDir'>> = {}) {
  const dataDir = mkdtempSync(join(tmpdir(), 'cosmo-'));
  const store = CosmoStore.open({ dataDir, identityKey: IDENTITY_KEY, ...options });
  return {
    dataDir,
    store,
    [Symbol.dispose]: () => {
      store.close();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/** Changes a database as an older build, damage or another program might have left it. */
export function changeDatabase(path: string, sql: string): void {
  const driver = openDriver(path);
  driver.exec(sql);
  driver.close();
}
