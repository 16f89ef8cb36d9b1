// Starts the threads that read builds, and hands over what they answer.
import { Worker } from 'node:worker_threads';
import type { SetContext, StatCatalog } from '@orvane/stats';
import type { PlayerShare } from '@orvane/store/builds';

export interface BuildReaderTask {
  databasePath: string;
  catalog: SetContext;
  statCatalog: StatCatalog;
  share: PlayerShare;
}

const READER = new URL('build-thread.ts', import.meta.url);

export function startReader<Answer>(workerData: BuildReaderTask): {
  thread: Worker;
  answer: Promise<Answer>;
} {
  const thread = new Worker(READER, { workerData });
  const { promise: answer, resolve, reject } = Promise.withResolvers<Answer>();
  thread.once('message', resolve);
  thread.once('error', reject);
  thread.once('exit', () => reject(new Error('The builds were not read to their end.')));
  return { thread, answer };
}
