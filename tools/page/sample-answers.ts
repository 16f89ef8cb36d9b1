// Answers every request of the page from sample data in a plain process, so that the page can be drawn without the application.
import { loadRaids } from '@orvane/catalog';
import {
  type AnswerOf,
  APP_NAME,
  type CatalogPackStatus,
  type Channel,
  coded,
  type EventContract,
  type EventName,
  type RequestOf,
  type UpdaterStatus,
  type UploadStatus,
} from '@orvane/shared';
import { runtimeFacts } from '../../src/main/app/runtime.ts';
import { openCosmoFixture } from '../../src/main/cosmo/fixture.ts';
import type { CosmoSource } from '../../src/main/cosmo/source.ts';
import { FixtureDataSource, type FixtureSourceOptions } from '../../src/main/fixture/fixture-data-source.ts';
import { exportOf, previewOf, shareLogOf } from './sample-sharing.ts';

export interface SampleAnswers {
  answer<C extends Channel>(channel: C, request?: RequestOf<C>): Promise<AnswerOf<C>>;
  /** Calls the listener with each pushed event, until the returned function is called. */
  subscribe(listener: EventListener): () => void;
  /** Also removes the folder of the sample attempts. */
  close(): void;
}

type EventListener = <E extends EventName>(event: E, payload: EventContract[E]) => void;
type Handlers = { [C in Channel]: (request: RequestOf<C>) => AnswerOf<C> | Promise<AnswerOf<C>> };

export function sampleAnswers(options: FixtureSourceOptions = {}): SampleAnswers {
  const source = new FixtureDataSource(options);
  const cosmo = openCosmoFixture({
    ...(options.now && { now: options.now }),
    catalog: () => source.catalog,
    raids: loadRaids(),
  });
  // A tool that fails on its way would leave the folder behind.
  process.once('exit', cosmo.dispose);
  const handlers = handlersOf(source, cosmo.source);
  return {
    answer: async (channel, request) => handlers[channel](request as never),
    subscribe(listener) {
      const ends = [
        source.subscribe(listener),
        cosmo.source.subscribe((change) => listener('cosmo:changed', change)),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
    close() {
      source.close();
      cosmo.dispose();
      process.off('exit', cosmo.dispose);
    },
  };
}

function handlersOf(source: FixtureDataSource, cosmo: CosmoSource): Handlers {
  const runtime = runtimeFacts(() => null);
  const updater: UpdaterStatus = {
    state: 'disabled',
    reason: coded('updater.disabled.development'),
    feedUrl: null,
    feedSource: null,
    buildFeedUrl: null,
    currentVersion: runtime.version,
    available: null,
    progress: null,
    lastCheckedAt: null,
    error: null,
  };
  const catalogPack: CatalogPackStatus = {
    state: 'idle',
    inUse: { source: 'bundled', sequence: 0, build: source.catalogInfo().build },
    installed: null,
    message: null,
    lastCheckedAt: null,
  };
  const upload: UploadStatus = {
    state: 'unavailable',
    sharing: false,
    queued: null,
    sent: { bundles: 0, matches: 0 },
    lastUploadedAt: null,
    staged: 0,
    progress: null,
    refused: 0,
    message: coded('upload.unavailable.fixture'),
  };
  const sharing = () => previewOf(source.listMatches({ limit: 500 }).matches);
  return {
    'app.info': () => {
      const { version, build, versions, platform } = runtime;
      return { appName: APP_NAME, version, build, versions, platform, smoke: false, dataSource: source.kind };
    },
    'app.rendererReady': () => undefined,
    'locale.get': () => source.localeState(),
    'matches.list': (request) => source.listMatches(request ?? {}),
    'matches.get': ({ matchId }) => source.getMatch(matchId),
    'matches.battleLog': ({ matchId }) => source.battleLog(matchId),
    'matches.ratingTimeline': () => source.ratingTimeline(),
    'matches.compareBuild': (request) => source.compareBuild(request),
    'opponents.list': () => source.listOpponents(),
    'opponents.get': ({ pseudonym }) => source.getOpponent(pseudonym),
    'opponents.setNote': ({ pseudonym, text, tags }) => source.setOpponentNote(pseudonym, text, tags),
    'catalog.info': () => source.catalogInfo(),
    'stats.get': (request) => source.stats(request ?? {}),
    'builds.get': () => source.builds(),
    'share.preview': () => sharing(),
    'share.export': () => exportOf(sharing()),
    'share.log': () => shareLogOf(sharing()),
    'updater.status': () => updater,
    'updater.check': () => updater,
    'updater.download': () => updater,
    'updater.install': () => updater,
    'catalogPack.status': () => catalogPack,
    'catalogPack.check': () => catalogPack,
    'upload.status': () => upload,
    'upload.now': () => upload,
    'capture.status': () => source.captureStatus(),
    'capture.interfaces': () => source.captureInterfaces(),
    'capture.start': (request) => source.captureStart(request?.interfaceId ?? null),
    'capture.stop': () => source.captureStop(),
    'capture.preflight': () => source.capturePreflight(),
    'import.pcapng': () => source.importPcapng('/captures/evening.pcapng'),
    'diagnostics.get': () => ({ ...source.diagnostics(), updater, catalogPack, upload }),
    'diagnostics.copy': () => ({ copied: true, bytes: source.diagnosticsReport().length }),
    'settings.get': () => source.getSettings(),
    'settings.set': (patch) => source.setSettings(patch),
    'cosmo.bosses': () => cosmo.bosses(),
    'cosmo.attempts': (request) => cosmo.attempts(request),
    'cosmo.attempt': ({ battleUid }) => cosmo.attempt(battleUid),
    'cosmo.battleLog': ({ battleUid }) => cosmo.battleLog(battleUid),
    'cosmo.health': () => cosmo.health(),
    'cosmo.settings.get': () => cosmo.settings(),
    'cosmo.settings.set': (patch) => cosmo.setSettings(patch),
    'cosmo.erase': (request) => cosmo.erase(request),
    'cosmo.renderError': () => undefined,
  };
}
