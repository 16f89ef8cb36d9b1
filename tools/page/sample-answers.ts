// Answers every request of the page from sample data in a plain process, so that the page can be drawn without the application.
import { loadRaids } from '@orvane/catalog';
import { type AnswerOf, type Channel, coded, type EventContract, type EventName } from '@orvane/shared';
import { disabledUpdater, unavailablePacks, unavailableUpload } from '../../src/main/app/controllers.ts';
import { runtimeFacts } from '../../src/main/app/runtime.ts';
import { openCosmoFixture } from '../../src/main/cosmo/fixture.ts';
import { FixtureDataSource, type FixtureSourceOptions } from '../../src/main/fixture/fixture-data-source.ts';
import { cosmoHandlers } from '../../src/main/requests/cosmo-handlers.ts';
import { createAnswer } from '../../src/main/requests/dispatch.ts';
import { createHandlers } from '../../src/main/requests/handlers.ts';
import { createSettingsSaver } from '../../src/main/settings/save.ts';
import type { AppWindow } from '../../src/main/shell/shell.ts';
import { exportOf, previewOf, shareLogOf } from './sample-sharing.ts';

type EventListener = <E extends EventName>(event: E, payload: EventContract[E]) => void;

export interface SampleAnswers {
  answer<C extends Channel>(channel: C, request?: unknown): Promise<AnswerOf<C>>;
  /** Calls the listener with each pushed event, until the returned function is called. */
  subscribe(listener: EventListener): () => void;
  /** Also removes the folder of the sample attempts. */
  close(): void;
}

export function sampleAnswers(options: FixtureSourceOptions = {}): SampleAnswers {
  const source = new FixtureDataSource(options);
  const attempts = openCosmoFixture({
    ...(options.now && { now: options.now }),
    catalog: () => source.catalog,
    raids: loadRaids(),
  });
  // A tool that fails on its way would leave the folder behind.
  process.once('exit', attempts.dispose);
  return {
    answer: answersOf(source, attempts.source),
    subscribe(listener) {
      const ends = [
        source.subscribe(listener),
        attempts.source.subscribe((change) => listener('cosmo:changed', change)),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
    close() {
      source.close();
      attempts.dispose();
      process.off('exit', attempts.dispose);
    },
  };
}

/** The player says yes to every question, and always chooses the same files. */
const WINDOW = {
  chooseFile: async () => '/home/quillmot/captures/evening.pcapng',
  chooseSavePath: async () => '/home/quillmot/Documents/orvane-contributions-20260929-2130.json',
  copyText: async () => undefined,
} satisfies Partial<AppWindow>;

function answersOf(
  source: FixtureDataSource,
  cosmo: ReturnType<typeof openCosmoFixture>['source'],
): SampleAnswers['answer'] {
  const runtime = runtimeFacts(() => null);
  const upload = unavailableUpload(coded('upload.unavailable.fixture'));
  const questions = { approveFeed: async () => true, confirmSharing: async () => true };
  const handlers = createHandlers({
    source,
    cosmo,
    runtime,
    smoke: false,
    window: Promise.resolve(WINDOW as unknown as AppWindow),
    updater: disabledUpdater(coded('updater.disabled.development'), runtime.version),
    packs: unavailablePacks({ source: 'bundled', sequence: 0, build: source.catalogInfo().build }),
    upload,
    saveSettings: createSettingsSaver({ source, upload, questions }),
    onReady: () => undefined,
  });
  const sharing = () => previewOf(source.listMatches({ limit: 500 }).matches);
  const log = () => undefined;
  const answer = createAnswer({
    handlers: {
      ...handlers,
      'share.preview': sharing,
      'share.export': () => exportOf(sharing()),
      'share.log': () => shareLogOf(sharing()),
      ...cosmoHandlers(cosmo, log),
    },
    log,
    cosmoLog: log,
  });
  // A channel that takes nothing refuses even an argument that is undefined.
  return (channel, request) => (request === undefined ? answer(channel) : answer(channel, request));
}
