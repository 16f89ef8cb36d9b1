// Starts the thread that reads builds, and hands over its answer.
import { Worker } from 'node:worker_threads';
import type { SetContext, StatCatalog } from '@orvane/stats';
import type { BuildReading } from './read-builds.ts';

export interface BuildReaderTask {
  databasePath: string;
  catalog: SetContext;
  statCatalog: StatCatalog;
}

const READER = new URL('build-thread.ts', import.meta.url);

export function startReader(workerData: BuildReaderTask): { thread: Worker; answer: Promise<BuildReading> } {
  const thread = new Worker(READER, { workerData });
  const { promise, resolve, reject } = Promise.withResolvers<BuildReading>();
  thread.once('message', resolve);
  thread.once('error', reject);
  thread.once('exit', () => reject(new Error('The builds were not read to their end.')));
  return { thread, answer: promise };
}
