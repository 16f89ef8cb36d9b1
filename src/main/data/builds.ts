// The builds report over the player's own record, read on threads of their own.
import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import { type BuildsReport, coded } from '@orvane/shared';
import { equipSetContext, statCatalog } from '@orvane/stats';
import type { UnitStatsRow } from '@orvane/store/types';
import type { CatalogView } from '../catalog/view-types.ts';
import type { BuildReaderTask } from '../reports/build-reader.ts';
import { reportOf, type SetCatalog } from '../reports/builds.ts';
import { ALL, type BuildReading, readBuilds } from '../reports/read-builds.ts';
import type { RecordContext } from './context.ts';
import { KeptAnswer } from './kept-answer.ts';

/** So many matches are read before a second thread would have started. */
const MATCHES_PER_READER = 2_000;
const READERS_MAX = 4;
const READER = new URL('../reports/build-reader.ts', import.meta.url);

export class BuildReports {
  readonly #context: RecordContext;
  readonly #catalog: SetCatalog;
  readonly #reading: KeptAnswer<BuildReading>;
  readonly #threads = new Set<Worker>();

  /** The gear table names the set of each piece, and how many pieces complete it. */
  constructor(context: RecordContext, gearTable: unknown) {
    this.#context = context;
    this.#catalog = setCatalogOf(gearTable, context.view());
    this.#reading = new KeptAnswer(
      () => context.store.version,
      () => this.#read(),
    );
  }

  async get(): Promise<BuildsReport> {
    const { reach, champions } = await this.#reading.get();
    const { store, view } = this.#context;
    const population = store.statsPopulation();
    const noPlayTime = population.qualifying - reach.counted;
    return reportOf(champions, { ...population, ...reach, noPlayTime }, view(), this.#catalog);
  }

  /** Ends the threads that are still reading. */
  async close(): Promise<void> {
    await Promise.all(Array.from(this.#threads, (thread) => thread.terminate()));
  }

  async #read(): Promise<BuildReading> {
    const { store } = this.#context;
    const { databasePath } = store;
    const { context: catalog } = this.#catalog;
    if (databasePath === ':memory:') return readBuilds(store.driver, catalog, ALL);
    const wished = Math.min(READERS_MAX, availableParallelism() / 2, store.matchCount() / MATCHES_PER_READER);
    const readers = Math.max(1, Math.floor(wished));
    const readerOf = evenShares(store.unitStats({ side: 'opponent' }).rows, readers);
    const [first, ...others] = await Promise.all(
      Array.from({ length: readers }, (_, reader) =>
        this.#readShare({ databasePath, catalog, statCatalog, share: { reader, readerOf } }),
      ),
    );
    return { ...first!, champions: [first!, ...others].flatMap(({ champions }) => champions) };
  }

  #readShare(workerData: BuildReaderTask): Promise<BuildReading> {
    const thread = new Worker(READER, { workerData });
    this.#threads.add(thread);
    const { promise, resolve, reject } = Promise.withResolvers<BuildReading>();
    thread.once('message', resolve);
    thread.once('error', reject);
    thread.once('exit', () => {
      this.#threads.delete(thread);
      reject(new Error('The builds were not read to their end.'));
    });
    return promise;
  }
}

/** Gives the Champions to the readers, the most fielded first, each to the one with the least to read. */
function evenShares(
  champions: readonly Pick<UnitStatsRow, 'templateId' | 'fielded'>[],
  readers: number,
): Map<number, number> {
  const loads = Array.from({ length: readers }, () => 0);
  return new Map(
    champions.map(({ templateId, fielded }) => {
      const reader = loads.indexOf(Math.min(...loads));
      loads[reader]! += fielded;
      return [templateId, reader];
    }),
  );
}

/** Without a gear table, the pieces' recorded sets have to do, with the sizes that the catalog knows. */
function setCatalogOf(gearTable: unknown, view: CatalogView): SetCatalog {
  const context = equipSetContext(gearTable);
  if (Object.keys(context.itemToSet).length > 0) return { context, source: coded('buildsource.gearTable') };
  const sets = Object.fromEntries(
    Object.keys(statCatalog.equipment.sets).map((id) => {
      const needParts = view.set(id)?.pieces ?? null;
      return [id, needParts === null ? {} : { needParts }];
    }),
  );
  const source = view.present ? 'buildsource.recordedIds' : 'buildsource.recordedIdsNoCatalog';
  return { context: { itemToSet: {}, sets, itemInfo: null }, source: coded(source) };
}
