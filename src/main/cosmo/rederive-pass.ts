// Brings the stored attempts to the current derivation in the background, a few in each step.
import { inBackground } from '@orvane/base';
import { generationNamed, type SchemaSet } from '@orvane/capture';
import type { LocalOnlyLog } from './log.ts';
import type { CosmoSource } from './source.ts';

/** The most attempts of one step. */
const REDERIVE_BATCH = 25;
/** No further attempt is begun in a step that took this long: requests and captures wait meanwhile. */
const TURN_MS = 15;

interface CosmoRederiveTotals {
  changed: number;
  unchanged: number;
  pruned: number;
  failed: number;
  /** Attempts that wait for a protocol generation which this build lacks. */
  stale: number;
}

interface CosmoRederivePass {
  /** Ends the pass before its next step. */
  stop(): void;
  /** Settled when the pass has ended. It never fails. */
  done: Promise<CosmoRederiveTotals>;
}

interface CosmoRederiveOptions {
  source: Pick<CosmoSource, 'rederive' | 'applyRetention'>;
  schemas: SchemaSet;
  log: LocalOnlyLog;
  batch?: number;
  revision?: number;
}

export function startCosmoRederive(options: CosmoRederiveOptions): CosmoRederivePass {
  const { source, schemas, log, batch = REDERIVE_BATCH, revision } = options;
  const schema = (version: string | null) => generationNamed(schemas, version);
  const totals: CosmoRederiveTotals = { changed: 0, unchanged: 0, pruned: 0, failed: 0, stale: 0 };

  /** Whether there is more to do. */
  const step = (): boolean => {
    const result = source.rederive({
      schema,
      limit: batch,
      turnMs: TURN_MS,
      ...(revision !== undefined && { revision }),
    });
    if (result === null) return false;
    const { changed, unchanged, pruned, failed, noSchema, remaining } = result;
    totals.changed += changed;
    totals.unchanged += unchanged;
    totals.pruned += pruned;
    totals.failed += failed;
    totals.stale = noSchema;
    return remaining > 0 && changed + unchanged + pruned + failed > 0;
  };
  const work = function* (): Generator<void, void> {
    while (step()) yield;
  };
  const { stop, done } = inBackground(work(), {
    failed: () => log.log('warn', 'cosmo.rederived', { code: 'unexpected' }),
  });
  return {
    stop,
    done: done.then(() => {
      if (Object.values(totals).some((count) => count > 0)) {
        log.log(totals.failed > 0 ? 'warn' : 'info', 'cosmo.rederived', { ...totals });
      }
      source.applyRetention();
      return totals;
    }),
  };
}
