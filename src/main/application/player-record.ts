// Opens the player's own record with all that looks after it: the store, the capture and the work in the background.

import { basename, join } from 'node:path';
import { errorMessage } from '@orvane/base';
import { type EquipmentTable, Store } from '@orvane/store';
import { StoreDataSource } from '../answers/store-source.ts';
import { createCaptureFactory, createOfflineCaptureFactory } from '../capture/factory.ts';
import { DUMPCAP_PID_FILE, endLeftoverDumpcap } from '../capture/leftover.ts';
import { preflight } from '../capture/preflight.ts';
import type { CaptureFactory } from '../capture/types.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import { type RuntimeFacts, versionWithBuild } from '../contracts/runtime.ts';
import { startEvidencePasses } from '../evidence/passes.ts';
import { JsonLinesLogger, type Log } from '../log/json-lines.ts';
import { Pipeline } from '../pipeline/pipeline.ts';
import { loadProtocol } from '../pipeline/protocol.ts';
import { StoredSettings } from '../settings/stored.ts';
import { clientBuildOf, installKeypair, type ShareContext, shareContext } from '../share/context.ts';
import { createSharing } from '../share/page-answers.ts';
import { openPlayerAttempts, type PlayerAttempts } from './player-attempts.ts';
import type { Closing } from './quit.ts';
import { ownFile } from './start-failures.ts';

interface RecordLaunch {
  launch: Pick<LaunchOptions, 'locale' | 'captureAllowed'>;
  dataDir: string;
  /** The catalog, in any language. */
  view: CatalogView;
  runtime: RuntimeFacts;
  systemLanguages: readonly string[];
  /** The folder with the names that match records take. */
  gameNames: string;
}

export interface PlayerRecord {
  source: StoreDataSource;
  attempts: PlayerAttempts;
  store: Store;
  pipeline: Pipeline;
  share: ShareContext<Store>;
  closing: Closing;
}

export function openPlayerRecord({
  launch: { locale: launchLocale, captureAllowed },
  dataDir,
  view,
  runtime,
  systemLanguages,
  gameNames,
}: RecordLaunch): PlayerRecord {
  const { schemas, lookups, unitName, gearTable, namesProblem } = ownFile(() => loadProtocol(gameNames));
  const store = Store.open({ dataDir, unitName });
  const logsDir = join(dataDir, 'logs');
  const logger = new JsonLinesLogger({ dir: logsDir });
  const { log } = logger;
  const capture = captureAllowed
    ? afterLeftover(join(logsDir, DUMPCAP_PID_FILE), log)
    : createOfflineCaptureFactory();
  // The attempts are opened first, but later ask the pipeline and the data source. Should the pipeline fail to open,
  // `drift` throws, and no frame of an attempt is deleted.
  const attempts = openPlayerAttempts({
    dataDir,
    identityKey: store.identityKey,
    schemas,
    drift: () => pipeline.isDrifting,
    catalog: () => source.view,
  });
  const pipeline = new Pipeline({
    dataDir,
    store,
    schemas,
    lookups,
    logger,
    captureFactory: capture,
    cosmo: { sink: attempts.cosmo.sink },
  });
  if (namesProblem !== null) log('error', 'protocol.names-missing', { error: namesProblem });
  logOpening(store, log);
  if (gearTable !== null) repairGear(store, gearTable, log);

  const settings = new StoredSettings(store, { dataDir, launchLocale, systemLanguages });
  const passes = startEvidencePasses({
    store,
    pipeline,
    buffPositive: (id) => view.buff(id)?.positive ?? null,
    retention: () => settings.read().evidenceRetention,
  });
  const share = shareContext({
    ...installKeypair(store),
    store,
    appVersion: versionWithBuild(runtime.version, runtime.build),
    clientBuild: clientBuildOf(schemas.version),
    log,
  });
  const sharing = createSharing(share);
  const source = new StoreDataSource({
    store,
    pipeline,
    passes,
    capture,
    view,
    settings,
    sharing,
    runtime,
  });
  const closePipeline = () => {
    passes.stop();
    pipeline.endImports();
    return pipeline.close();
  };
  attempts.begin();
  const closing = {
    together: { pipeline: closePipeline, sharing: sharing.close },
    inTurn: {
      source: () => source.close(),
      store: () => store.close(),
      attempts: () => attempts.close(),
    },
  };
  return { source, attempts, store, pipeline, share, closing };
}

/**
 * Ends a capture program that a killed application left running. A new capture would do so too, but the player may
 * start none. Only the first capture has to wait for that.
 */
function afterLeftover(pidFile: string, log: Log): CaptureFactory {
  const checked = endLeftoverDumpcap(pidFile).then((leftover) => {
    if (leftover === null) return;
    const { pid, ended, error, command } = leftover;
    log(ended ? 'info' : 'warn', 'capture.leftover', { at: 'launch', pid, ended, error, command });
  });
  return createCaptureFactory({
    preflight: async () => {
      await checked;
      return preflight();
    },
  });
}

function logOpening({ foreignLog, preMigrationCopy, migrations }: Store, log: Log): void {
  if (foreignLog !== null) log('warn', 'store.foreign-log', { file: basename(foreignLog) });
  if (preMigrationCopy === null) return;
  const { applied, current } = migrations;
  log('info', 'store.pre-migration-copy', { file: basename(preMigrationCopy), applied, current });
}

/** Comes before all other repairs, as they read what this one fills in. */
function repairGear(store: Store, table: EquipmentTable, log: Log): void {
  try {
    log('info', 'equipment.repair', { ...store.repairEquipmentLookups(table) });
  } catch (error) {
    log('warn', 'equipment.repair.failed', { revision: table.revision, error: errorMessage(error) });
  }
}
