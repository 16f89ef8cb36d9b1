// Opens the player's boss attempts. They have a store and a log of their own, and nothing of them leaves this computer.
import { errorMessage } from '@orvane/base';
import { generationNamed, type SchemaSet } from '@orvane/capture';
import { loadRaids, type RaidLookup } from '@orvane/catalog';
import type { CosmoStoreFailure } from '@orvane/shared';
import type { CatalogView } from '../catalog/view-types.ts';
import { type LocalOnlyLog, openLocalOnlyLog } from '../cosmo/log.ts';
import { openCosmo } from '../cosmo/open.ts';
import { startCosmoRederive } from '../cosmo/rederive-pass.ts';
import { CosmoSource } from '../cosmo/source.ts';

/** How soon to try again what another program or a full disk prevented. */
const RETRY_MS = 5_000;

interface AttemptsLaunch {
  dataDir: string;
  /** The same key as the ranked record's. */
  identityKey: Uint8Array;
  schemas: SchemaSet;
  /** Whether the traffic no longer fits the protocol. */
  drift: () => boolean;
  /** Null where no page asks for names. */
  catalog: () => CatalogView | null;
}

export interface PlayerAttempts {
  cosmo: CosmoSource;
  log: LocalOnlyLog;
  /** Deletes old frames and brings old attempts up to date. To be called once `drift` can be answered. */
  begin(): void;
  close(): void;
}

export function openPlayerAttempts(launch: AttemptsLaunch): PlayerAttempts {
  const { dataDir, identityKey, schemas, drift, catalog } = launch;
  const log = openLocalOnlyLog(dataDir);
  const open = (lastFailure: CosmoStoreFailure | null) =>
    openCosmo({ dataDir, identityKey, log, lastFailure });
  const cosmo = new CosmoSource({
    opened: open(null),
    reopen: open,
    log,
    dataDir,
    drift,
    catalog,
    schema: (version) => generationNamed(schemas, version),
    raids: readRaids(log),
  });
  let stopRederive = () => {};
  const begin = () => {
    cosmo.applyRetention();
    stopRederive = startCosmoRederive({ source: cosmo, schemas, log }).stop;
  };
  const tries = setInterval(() => {
    if (cosmo.tryAgain()) begin();
  }, RETRY_MS).unref();
  return {
    cosmo,
    log,
    begin,
    close() {
      clearInterval(tries);
      stopRederive();
      cosmo.close();
    },
  };
}

/** Null when the table cannot be read: bosses then go by their ids. */
export function readRaids({ log }: LocalOnlyLog): RaidLookup | null {
  try {
    return loadRaids();
  } catch (error) {
    log('error', 'cosmo.raids-unreadable', { error: errorMessage(error) });
    return null;
  }
}
