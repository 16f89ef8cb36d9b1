// The answer of a thread that was started for one task alone.
import type { Worker } from 'node:worker_threads';

/** Fails when the thread does, and with `unanswered` when it ends without a word. */
export function threadAnswer<Answer>(thread: Worker, unanswered: string): Promise<Answer> {
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  thread.once('message', resolve);
  thread.once('error', reject);
  thread.once('exit', () => reject(new Error(unanswered)));
  return promise;
}
