// The builds report over the player's own record, read on threads of their own.
import { hash } from 'node:crypto';
import { availableParallelism } from 'node:os';
import type { Worker } from 'node:worker_threads';
import { type BuildsReport, coded } from '@orvane/shared';
import { equipSetContext, statCatalog } from '@orvane/stats';
import { RECORD_READING, wholeText, withChecksum } from '@orvane/store';
import { ALL_PLAYERS } from '@orvane/store/builds';
import type { CatalogView } from '../catalog/view-types.ts';
import { startReader } from '../reports/build-threads.ts';
import { reportOf, type SetCatalog } from '../reports/builds.ts';
import { type BuildReading, joinShares, readShare } from '../reports/read-builds.ts';
import type { RecordContext } from './context.ts';
import { KeptAnswer } from './kept-answer.ts';

/** So many matches are read before a second thread would have started. */
const MATCHES_PER_READER = 2_000;
const READERS_MAX = 6;
/** For this process and the game. */
const SPARED_CORES = 2;
/** Raise it with every change to what is read of builds, or how it is summed up: an older reading is then made anew. */
const REVISION = 1;

export class BuildReports {
  readonly #context: RecordContext;
  readonly #catalog: SetCatalog;
  readonly #reading: KeptAnswer<BuildReading>;
  #thread: Worker | null = null;
  #stamp: string | null = null;

  /** The gear table names the set of each piece, and how many pieces complete it. */
  constructor(context: RecordContext, gearTable: unknown) {
    this.#context = context;
    this.#catalog = setCatalogOf(gearTable, context.view());
    this.#reading = new KeptAnswer(
      () => context.store.recordVersion,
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

  /** Ends what is still being read. */
  async close(): Promise<void> {
    await this.#thread?.terminate();
  }

  /** A reading outlives the application, as long as nothing changes. */
  async #read(): Promise<BuildReading> {
    const { store } = this.#context;
    this.#stamp ??= hash('sha256', JSON.stringify([REVISION, this.#catalog.context, statCatalog]));
    const stamp = `${this.#stamp} ${store.matchCount()} `;
    const kept = readingIn(store.getSetting(RECORD_READING), stamp);
    if (kept !== null) return kept;
    const version = store.recordVersion;
    const reading = await this.#readAll();
    try {
      if (store.recordVersion === version)
        store.setSetting(RECORD_READING, stamp + withChecksum(JSON.stringify(reading)));
    } catch {
      // A locked database or a full disk takes nothing from the answer.
    }
    return reading;
  }

  async #readAll(): Promise<BuildReading> {
    const { store } = this.#context;
    const { databasePath } = store;
    const { context: catalog } = this.#catalog;
    if (databasePath === ':memory:')
      return joinShares([readShare(store.driver, catalog, ALL_PLAYERS)], catalog);
    const useful = Math.floor(store.matchCount() / MATCHES_PER_READER);
    const readers = Math.max(1, Math.min(useful, availableParallelism() - SPARED_CORES, READERS_MAX));
    const share = { reader: 0, readers };
    store.driver.refuseWhenGone();
    const { thread, answer } = startReader<BuildReading>({ databasePath, catalog, statCatalog, share });
    this.#thread = thread;
    return answer;
  }
}

/** Null for a damaged one, and for one that was made otherwise. */
function readingIn(kept: string | null, stamp: string): BuildReading | null {
  const text = kept?.startsWith(stamp) ? wholeText(kept.slice(stamp.length)) : null;
  return text === null ? null : JSON.parse(text);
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
