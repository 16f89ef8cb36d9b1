import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { parseLaunchOptions } from '../contracts/launch-options.ts';
import { runtimeFacts } from '../contracts/runtime.ts';
import { closeAll } from './quit.ts';
import { openServices } from './services.ts';

test('what begins by itself ends nothing when the settings cannot be read', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-services-'));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { closing } = openServices({
    launch: parseLaunchOptions([]),
    packaged: false,
    dataDir,
    systemLanguages: ['en'],
    runtime: runtimeFacts(() => null),
    window: new Promise(() => {}),
    push() {},
    onLocale() {},
    onReady() {},
    isEnding: () => false,
    quit() {},
    log() {},
    release: { trustedKeys: [], packOrigin: '', updateFeed: null },
  });
  closing.inTurn.store!();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await closeAll(closing, () => {});
  const log = readFileSync(join(dataDir, 'logs', 'pipeline.jsonl'), 'utf8');
  expect(log.match(/app\.check-failed.*not open/g)).toHaveLength(2);
  rmSync(dataDir, { recursive: true });
});
