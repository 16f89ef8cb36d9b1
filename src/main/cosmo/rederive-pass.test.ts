import type { CosmoRederiveResult } from '@orvane/cosmo';
import { expect, test } from 'vitest';
import { COSMO_REVISION } from '../../../packages/cosmo/src/attempt-row.ts';
import { protocol } from '../pipeline/test-pipeline.ts';
import { NO_LOCAL_LOG } from './log.ts';
import { startCosmoRederive } from './rederive-pass.ts';
import { attemptLike, openTestSource } from './test-source.ts';

const { schemas } = protocol;

test('stored attempts are derived again in turns', async () => {
  using at = openTestSource();
  const { source, changes } = at;
  source.setSettings({ recording: true });
  for (let uid = 1; uid <= 6; uid++) source.sink.attempt(attemptLike(`${uid}`, { outcome: 'ended' }));
  source.sink.attempt(attemptLike('7', { schemaVersion: 'lost' }));
  const none = { changed: 0, unchanged: 0, pruned: 0, failed: 0, stale: 0 };
  expect(await startCosmoRederive({ source, schemas, log: NO_LOCAL_LOG }).done).toEqual(none);
  changes.length = 0;
  const pass = startCosmoRederive({
    source,
    schemas,
    log: NO_LOCAL_LOG,
    batch: 2,
    revision: COSMO_REVISION + 1,
  });
  expect(await pass.done).toEqual({ ...none, changed: 6, stale: 1 });
  expect(changes).toEqual(Array(3).fill({ reason: 'rederived', count: 2 }));
});

test('the pass ends when it is stopped, when nothing moves on, and when the store fails', async () => {
  const none = { changed: 0, unchanged: 0, pruned: 0, failed: 0, noSchema: 0, remaining: 0 };
  const run = async (answer: () => CosmoRederiveResult | null, stop = false) => {
    const calls: string[] = [];
    const source = {
      rederive: () => {
        calls.push('batch');
        return answer();
      },
      applyRetention: () => void calls.push('retention'),
    };
    const lines: unknown[] = [];
    const log = { log: (...line: unknown[]) => void lines.push(line), dropped: () => 0 };
    const pass = startCosmoRederive({ source, schemas, log });
    if (stop) pass.stop();
    await pass.done;
    return [calls, lines];
  };
  expect(await run(() => null, true)).toEqual([['retention'], []]);
  expect(await run(() => ({ ...none, noSchema: 2, remaining: 3 }))).toEqual([
    ['batch', 'retention'],
    [['info', 'cosmo.rederived', { changed: 0, unchanged: 0, pruned: 0, failed: 0, stale: 2 }]],
  ]);
  const failing = () => {
    throw new Error('disk full');
  };
  expect(await run(failing)).toEqual([
    ['batch', 'retention'],
    [['warn', 'cosmo.rederived', { code: 'unexpected' }]],
  ]);
});
