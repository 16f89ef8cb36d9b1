// A pipeline on a data directory of its own, for tests, and the capture that the project ships.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { JsonLinesLogger } from '../log/json-lines.ts';
import { Pipeline } from './pipeline.ts';
import { loadProtocol } from './protocol.ts';
import type { PipelineOptions } from './types.ts';

export const protocol = loadProtocol();

/** An evening with five matches and a boss fight. */
export const SAMPLE = fileURLToPath(new URL('../../../tools/sample/evening.pcapng', import.meta.url));

/** The generation of the protocol in which the sample is played, as is every evening that has no date of its own. */
export const playedSchema = protocol.schemas.forCapture(readFileSync(SAMPLE));

/** Where the packet blocks of a little-endian capture begin. */
export function packetBlocks(capture: Buffer): number[] {
  const blocks: number[] = [];
  for (let at = 0; at < capture.length; at += capture.readUInt32LE(at + 4)) {
    if (capture.readUInt32LE(at) === 6) blocks.push(at);
  }
  return blocks;
}

export interface TestPipeline extends AsyncDisposable {
  dataDir: string;
  store: Store;
  pipeline: Pipeline;
  /** The log's entries of one event, oldest first. */
  logged(event: string): Record<string, unknown>[];
}

export function openPipeline({
  onLine,
  ...options
}: Partial<PipelineOptions> & { onLine?: (line: string) => void } = {}): TestPipeline {
  const dataDir = mkdtempSync(join(tmpdir(), 'pipeline-'));
  const logger = new JsonLinesLogger({ dir: join(dataDir, 'logs'), ...(onLine ? { echo: onLine } : {}) });
  const { schemas, lookups, unitName } = protocol;
  const store = Store.open({ dataDir, unitName });
  const pipeline = new Pipeline({ dataDir, logger, store, schemas, lookups, ...options });
  return {
    dataDir,
    store,
    pipeline,
    logged: (event) =>
      readFileSync(logger.path, 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line))
        .filter((entry) => entry.event === event),
    async [Symbol.asyncDispose]() {
      await pipeline.close();
      store.close();
      rmSync(dataDir, { recursive: true });
    },
  };
}
