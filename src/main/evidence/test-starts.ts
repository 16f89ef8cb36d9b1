// Starts the passes on one data directory again and again, for tests, as the application does each time it is opened.
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type SchemaSet, schemaSet } from '@orvane/capture';
import { packetClassForId } from '@orvane/engine';
import { Store } from '@orvane/store';
import { JsonLinesLogger, type Log } from '../log/json-lines.ts';
import { Pipeline } from '../pipeline/pipeline.ts';
import { playedSchema, protocol } from '../pipeline/test-pipeline.ts';
import { type EvidencePasses, type EvidencePassesOptions, startEvidencePasses } from './passes.ts';
import type { PassContext } from './slice-pass.ts';

export interface Started extends AsyncDisposable {
  store: Store;
  pipeline: Pipeline;
  passes: EvidencePasses;
  /** The log's entries of one event since this start, oldest first. */
  logged(event: string): Record<string, unknown>[];
}

export class TestHome implements Disposable {
  readonly dataDir = mkdtempSync(join(tmpdir(), 'evidence-'));

  start({
    schemas = protocol.schemas,
    ...options
  }: Partial<EvidencePassesOptions> & { schemas?: SchemaSet } = {}): Started {
    const { dataDir } = this;
    const logger = new JsonLinesLogger({ dir: join(dataDir, 'logs') });
    const logStart = existsSync(logger.path) ? statSync(logger.path).size : 0;
    const store = Store.open({ dataDir, unitName: protocol.unitName });
    const pipeline = new Pipeline({ dataDir, logger, store, schemas, lookups: protocol.lookups });
    const passes = startEvidencePasses({
      store,
      pipeline,
      buffPositive: () => null,
      retention: () => ({ mode: 'keep-all', days: 90, count: 500 }),
      pauseMs: 0,
      ...options,
    });
    return {
      store,
      pipeline,
      passes,
      logged: (event) =>
        readFileSync(logger.path)
          .subarray(logStart)
          .toString()
          .trim()
          .split('\n')
          .map((line) => JSON.parse(line))
          .filter((entry) => entry.event === event),
      async [Symbol.asyncDispose]() {
        passes.stop();
        await pipeline.close();
        store.close();
      },
    };
  }

  [Symbol.dispose](): void {
    rmSync(this.dataDir, { recursive: true });
  }
}

/** For a single pass, which nobody waits for. */
export function passContext(store: Store, log: Log, changed: PassContext['changed'] = () => {}): PassContext {
  const { schemas, lookups } = protocol;
  return { store, schemas, lookups, log, changed, pause: async () => {} };
}

/** A protocol that does not know yet how the packets with these ids have changed. */
export function outdatedSchemas(...packetIds: number[]): SchemaSet {
  const schema = structuredClone(playedSchema);
  schema.schema_version = 'outdated';
  for (const id of packetIds) {
    const packet = schema.classes[packetClassForId(schema, id)!]!;
    packet.fields.more = Object.values(packet.fields)[0]!;
    packet.order.push(['more', 'value']);
  }
  return schemaSet([{ schema, fromMs: null }]);
}
