// A Cosmo source on a folder of its own, for tests, and the boss fight of the capture that the project ships.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FeederChain, generationNamed } from '@orvane/capture';
import { type PveAttempt, type PveInfo, type PveOrphan, PveTracker, Session } from '@orvane/engine';
import type { CosmoChange, CosmoStoreFailure } from '@orvane/shared';
import { protocol, SAMPLE } from '../pipeline/test-pipeline.ts';
import { openLocalOnlyLog } from './log.ts';
import { openCosmo } from './open.ts';
import { CosmoSource, type CosmoSourceOptions } from './source.ts';

export const schemaOf = (version: string | null) => generationNamed(protocol.schemas, version);

export function openTestSource(
  options: Partial<CosmoSourceOptions> = {},
  dataDir: string = mkdtempSync(join(tmpdir(), 'cosmo-')),
) {
  const log = openLocalOnlyLog(dataDir);
  const open = (lastFailure: CosmoStoreFailure | null = null) =>
    openCosmo({ dataDir, identityKey: new Uint8Array(32), log, lastFailure });
  const source = new CosmoSource({
    opened: open(),
    reopen: open,
    log,
    dataDir,
    drift: () => false,
    raids: null,
    schema: schemaOf,
    ...options,
  });
  const changes: CosmoChange[] = [];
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
          const { ts, ...entry } = JSON.parse(line);
          return entry;
        }),
    [Symbol.dispose]: () => {
      source.close();
      rmSync(dataDir, { recursive: true, force: true });
    },
  };
}

function recordSample(): { attempt: PveAttempt; info: PveInfo } {
  const attempts: PveAttempt[] = [];
  const infos: PveInfo[] = [];
  const sink = {
    attempt: (attempt: PveAttempt) => void attempts.push(attempt),
    info: (info: PveInfo) => void infos.push(info),
    orphan: () => {},
  };
  const capture = readFileSync(SAMPLE);
  const schema = protocol.schemas.forCapture(capture);
  const claimer = new PveTracker({ schema, sink });
  const session = new Session({ schema, lookups: protocol.lookups, claimer });
  const chain = new FeederChain();
  for (const event of [...chain.feed(capture), ...chain.close()]) session.feed(event);
  session.close();
  return { attempt: attempts[0]!, info: infos.find(({ records }) => records.length > 0)! };
}

/** The attempt, and the player's standing that names the boss. */
export const { attempt: ATTEMPT, info: INFO } = recordSample();

export const REFUSED: PveOrphan = {
  mode: 'cosmo-gate',
  kind: 'refused',
  raidGroup: ATTEMPT.raidGroup,
  arrivalTicks: INFO.arrivalTicks,
  tsResolution: INFO.tsResolution,
  code: null,
};

/** Another attempt that went the same way. */
export function attemptLike(battleUid: string, changes: Partial<PveAttempt> = {}): PveAttempt {
  return { ...ATTEMPT, battleUid, ...changes };
}
