// Opens what the application runs on: the player's own record, or sample data.

import { errorMessage } from '@orvane/base';
import { type CatalogFolders, catalogDataPresent, createCatalog, type PackSources } from '@orvane/catalog';
import { statCatalogProblem } from '@orvane/stats';
import type { Store } from '@orvane/store';
import { createCatalogView, emptyCatalogView } from '../catalog/catalog-view.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import type { DataSource } from '../contracts/data-source.ts';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import type { RuntimeFacts } from '../contracts/runtime.ts';
import type { Unsaved } from '../contracts/unsaved.ts';
import { NO_LOCAL_LOG } from '../cosmo/log.ts';
import type { CosmoSource } from '../cosmo/source.ts';
import { openCosmoFixture } from '../fixture/attempts.ts';
import { createFixtureSource } from '../fixture/fixture-data-source.ts';
import type { Log } from '../log/json-lines.ts';
import { catalogFoldersOf } from '../packs/game-data.ts';
import type { ShareContext } from '../share/context.ts';
import { serveFolder } from '../shell/served-folder.ts';
import type { Serve } from '../shell/shell.ts';
import { readRaids } from './player-attempts.ts';
import { openPlayerRecord } from './player-record.ts';
import type { Closing } from './quit.ts';
import { ownFile } from './start-failures.ts';

export interface OpenedData {
  source: DataSource;
  cosmo: CosmoSource;
  /** The game's pictures by path, as "icons/a.svg". */
  icons: Serve;
  log: Log;
  cosmoLog: Log;
  /** Null with sample data. */
  store: Store | null;
  /** Null with sample data. */
  share: ShareContext<Store> | null;
  /** Stores at once what a capture holds. */
  flush(): void;
  /** Ends the capture, stores what is still in memory, and answers what could not be stored. */
  storeLast(): Promise<Unsaved[]>;
  closing: Closing;
}

interface DataLaunch {
  launch: LaunchOptions;
  dataDir: string;
  runtime: RuntimeFacts;
  systemLanguages: readonly string[];
  /** Where the names, pictures and figures of the game lie. */
  gameData: PackSources;
  /** What is logged before there is a log file, and with sample data. */
  log: Log;
}

export function openData(options: DataLaunch): OpenedData {
  const folders = catalogFoldersOf(options.gameData);
  const data = options.launch.fixture ? openSampleData(options, folders) : openRecord(options, folders);
  return { ...data, icons: servePictures(folders.iconsDir) };
}

type Data = Omit<OpenedData, 'icons'>;

function openRecord(options: DataLaunch, folders: CatalogFolders): Data {
  const { view, problem } = openCatalog(folders);
  const { source, attempts, store, pipeline, share, closing } = openPlayerRecord({
    ...options,
    view,
    gameNames: options.gameData.protocolDir,
  });
  const { log } = pipeline.logger;
  if (problem !== null) log('error', 'catalog.unreadable', { error: problem });
  if (statCatalogProblem !== null) log('error', 'stats.unreadable', { error: statCatalogProblem });
  return {
    source,
    store,
    share,
    closing,
    cosmo: attempts.cosmo,
    log,
    cosmoLog: attempts.log.log,
    flush: () => pipeline.flushSync(),
    async storeLast() {
      const matches = await pipeline.storeLast();
      return [matches, attempts.cosmo.storeLast()].filter((unsaved) => unsaved !== null);
    },
  };
}

/** Matches are recorded also without names and pictures: units and gear then go by their ids. */
function openCatalog(folders: CatalogFolders): { view: CatalogView; problem: string | null } {
  try {
    return { view: createCatalogView(createCatalog('en', folders)), problem: null };
  } catch (error) {
    return { view: emptyCatalogView(), problem: errorMessage(error) };
  }
}

function openSampleData(options: DataLaunch, folders: CatalogFolders): Data {
  const { launch, dataDir, runtime, systemLanguages: system, log } = options;
  const catalogFolders = catalogDataPresent(folders) ? folders : null;
  const source = ownFile(() =>
    createFixtureSource({ options: launch, dataDir, runtime, system, catalogFolders }),
  );
  const attempts = openCosmoFixture({
    seed: launch.fixtureSeed,
    catalog: () => source.catalog,
    raids: readRaids(NO_LOCAL_LOG),
  });
  return {
    source,
    store: null,
    share: null,
    closing: { together: {}, inTurn: { source: () => source.close(), attempts: attempts.dispose } },
    cosmo: attempts.source,
    log,
    cosmoLog: NO_LOCAL_LOG.log,
    flush: () => {},
    storeLast: async () => [],
  };
}

const ICONS = 'icons';

function servePictures(folder: string): Serve {
  const serve = serveFolder(folder);
  return (path) => (path.startsWith(`${ICONS}/`) ? serve(path.slice(ICONS.length)) : null);
}
