// Starts the threads that read builds, and hands over what they answer.
import { Worker } from 'node:worker_threads';
import { threadAnswer } from '@orvane/base';
import type { SetContext, StatCatalog } from '@orvane/stats';
import type { PlayerGroup } from '@orvane/store/builds';

export interface BuildReaderTask {
  databasePath: string;
  catalog: SetContext;
  statCatalog: StatCatalog;
  group: PlayerGroup;
}

const READER = new URL('build-thread.ts', import.meta.url);

export function startReader<Answer>(workerData: BuildReaderTask): {
  thread: Worker;
  answer: Promise<Answer>;
} {
  const thread = new Worker(READER, { workerData });
  return { thread, answer: threadAnswer(thread, 'The builds were not read to their end.') };
}
