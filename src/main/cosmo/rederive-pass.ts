// Brings the stored attempts to the current derivation in the background, a few in each turn of the event loop.
import type { SchemaSet } from '@orvane/capture';
import type { LocalOnlyLog } from './log.ts';
import type { CosmoSource } from './source.ts';

/** The most attempts of one turn. */
const REDERIVE_BATCH = 25;
/** No further attempt is begun in a turn that took this long: requests and captures wait meanwhile. */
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
  /** Ends the pass before its next turn. */
  stop(): void;
  /** Settled when the pass has ended. It never fails. */
  done: Promise<CosmoRederiveTotals>;
}

interface CosmoRederiveOptions {
  source: Pick<CosmoSource, 'rederive' | 'applyRetention'>;
  schemas: SchemaSet;
  log: LocalOnlyLog;
  /** Runs the next turn later. */
  schedule?: (run: () => void) => void;
  batch?: number;
  revision?: number;
}

export function startCosmoRederive(options: CosmoRederiveOptions): CosmoRederivePass {
  const { source, schemas, log, schedule = setImmediate, batch = REDERIVE_BATCH, revision } = options;
  const generations = new Map(
    schemas.generations.map(({ schema }) => [schema.schema_version ?? null, schema]),
  );
  const schema = (version: string | null) => generations.get(version) ?? null;
  const totals: CosmoRederiveTotals = { changed: 0, unchanged: 0, pruned: 0, failed: 0, stale: 0 };
  const { promise: done, resolve } = Promise.withResolvers<CosmoRederiveTotals>();
  let stopped = false;

  /** Whether there is more to do. */
  const step = (): boolean => {
    if (stopped) return false;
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
  const end = () => {
    if (Object.values(totals).some((count) => count > 0)) {
      log.log(totals.failed > 0 ? 'warn' : 'info', 'cosmo.rederived', { ...totals });
    }
    source.applyRetention();
    resolve(totals);
  };
  const turn = () => {
    let more = false;
    try {
      more = step();
    } catch {
      log.log('warn', 'cosmo.rederived', { code: 'unexpected' });
    }
    if (more && !stopped) schedule(turn);
    else end();
  };
  schedule(turn);
  return {
    stop: () => {
      stopped = true;
    },
    done,
  };
}
