// A Cosmo source on a folder of its own, for tests, and what there is to record.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generationNamed } from '@orvane/capture';
import type { PveAttempt } from '@orvane/engine';
import type { CosmoChange, CosmoStoreFailure } from '@orvane/shared';
import { playAttempts, recordAttempts } from '../../../tools/traffic/attempts.ts';
import { protocol } from '../pipeline/test-pipeline.ts';
import { openLocalOnlyLog } from './log.ts';
import { openCosmo } from './open.ts';
import { CosmoSource, type CosmoSourceOptions } from './source.ts';

export const schemaOf = (version: string | null) => generationNamed(protocol.schemas, version);

/**
 * The store and the log live in the folder given as the second parameter. The options are spread
 * last, so a test can replace any default.
 */
export function openTestSource(
  options: Partial<CosmoSourceOptions> = {},
  dataDir: string = mkdtempSync(join(tmpdir(), 'cosmo-')),
) {
  const log = openLocalOnlyLog(dataDir);
  // Serves the first opening and each later reopening, so a reopened store lies in the same folder
  // and writes to the same log.
  const open = (lastFailure: CosmoStoreFailure | null) =>
    openCosmo({ dataDir, identityKey: new Uint8Array(32), log, lastFailure });
  const source = new CosmoSource({
    opened: open(null),
    reopen: open,
    log,
    dataDir,
    // With false, applyRetention goes on to prune frames; a test that returns true here keeps
    // them.
    drift: () => false,
    raids: null,
    schema: schemaOf,
    ...options,
  });
  const changes: CosmoChange[] = [];
  // Collects changes in the order they are published, until close clears the listeners.
  source.subscribe((change) => changes.push(change));
  return {
    dataDir,
    source,
    changes,
    /** The log's entries, oldest first, without their times. */
    logged: (): Record<string, unknown>[] =>
      readFileSync(join(dataDir, 'local-only/logs/cosmo.jsonl'), 'utf8')
        .trim()
        .split('\n')
        .map((line) => {
          // Times differ from run to run; without them a test can compare whole entries.
          const { ts, ...entry } = JSON.parse(line);
          return entry;
        }),
    [Symbol.dispose]: () => {
      // The store closes first, because Windows does not delete a database file that is still
      // open.
      source.close();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

/**
 * Played once when the module loads, so all tests that import it share these objects.
 */
const { attempts, infos, orphans } = recordAttempts(playAttempts([{}, { finish: 'refused' }]));

export const ATTEMPT = attempts[0]!;
/** The player's standing that names the boss. */
export const INFO = infos.find(({ records }) => records.length > 0)!;
export const REFUSED = orphans[0]!;

/** Another attempt that went the same way. */
export function attemptLike(battleUid: string, changes: Partial<PveAttempt> = {}): PveAttempt {
  // The copy is shallow: nested values stay shared with ATTEMPT unless the changes replace them.
  return { ...ATTEMPT, battleUid, ...changes };
}
