// The builds report over the player's own record, read on a thread of its own.
import type { Worker } from 'node:worker_threads';
import { type BuildsReport, coded } from '@orvane/shared';
import { equipSetContext, statCatalog } from '@orvane/stats';
import { populationOf } from '@orvane/store';
import type { CatalogView } from '../catalog/view-types.ts';
import { reportOf, type SetCatalog } from '../reports/builds.ts';
import type { BuildReading } from '../reports/read-builds.ts';
import { startReader } from '../reports/start-build-thread.ts';
import type { RecordContext } from './context.ts';
import { KeptAnswer } from './kept-answer.ts';

export class BuildReports {
  readonly #context: RecordContext;
  readonly #catalog: SetCatalog;
  readonly #reading: KeptAnswer<BuildReading>;
  #thread: Worker | null = null;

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
    const reading = await this.#reading.get();
    const { reach, champions } = reading;
    const population = populationOf(reading);
    const noPlayTime = population.qualifying - reach.counted;
    return reportOf(champions, { ...population, ...reach, noPlayTime }, this.#context.view(), this.#catalog);
  }

  /** Ends what is still being read. */
  async close(): Promise<void> {
    await this.#thread?.terminate();
  }

  async #read(): Promise<BuildReading> {
    const { store } = this.#context;
    // Fails in words for the player when the database has been moved away. The thread would fail without any, or read
    // another file that lies in its place.
    store.driver.refuseWhenGone();
    const { thread, answer } = startReader({
      databasePath: store.databasePath,
      catalog: this.#catalog.context,
      statCatalog,
    });
    this.#thread = thread;
    return answer;
  }
}

/**
 * Without a gear table, each piece belongs to the set that was recorded with it, and the game data tells how many pieces
 * complete a set.
 */
function setCatalogOf(gearTable: unknown, { present }: CatalogView): SetCatalog {
  const context = equipSetContext(gearTable);
  if (Object.keys(context.itemToSet).length > 0) return { context, source: coded('buildsource.gearTable') };
  const sets = present ? statCatalog.equipment.sets : {};
  const source = present ? 'buildsource.recordedIds' : 'buildsource.recordedIdsNoCatalog';
  return { context: { itemToSet: {}, sets, itemInfo: null }, source: coded(source) };
}
