import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { expect, test } from 'vitest';
import { startIntake } from '../../../tools/intake/service.ts';
import { MATCH_BYTES, storeMatches } from './test-uploads.ts';

const SCRIPT = fileURLToPath(new URL('./test-killed-uploads.ts', import.meta.url));
const KILLS = 3;
const MATCHES = 24;
/** All matches fit into three bundles: one run uploads no more. */
const BUNDLE_BYTES = (MATCHES / 3) * MATCH_BYTES;

/** Runs the script to its end, or kills it some time after it began to upload. Gives the last line that it wrote. */
async function upload(dataDir: string, origin: string, isKilled: boolean): Promise<string | undefined> {
  const child = spawn(process.execPath, [SCRIPT, dataDir, origin, `${BUNDLE_BYTES}`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout.on('data', (chunk) => {
    if (output === '' && isKilled) setTimeout(() => child.kill('SIGKILL'), Math.random() * 120);
    output += chunk;
  });
  await new Promise((resolve) => child.on('close', resolve));
  return output.trimEnd().split('\n').at(-1);
}

test('every match arrives once, however often the application is killed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-killed-'));
  const dataDir = join(folder, 'data');
  const store = Store.open({ dataDir });
  const matchIds = storeMatches(store, MATCHES);
  store.close();
  const intake = await startIntake(join(folder, 'intake'));

  for (let kill = 0; kill < KILLS; kill++) await upload(dataDir, intake.origin, true);
  let end: string | undefined;
  while (end !== 'up-to-date') {
    end = await upload(dataDir, intake.origin, false);
    expect(end).toMatch(/^(?:idle|up-to-date)$/);
  }
  expect(intake.matchIds().sort()).toEqual(matchIds);

  const after = Store.open({ dataDir });
  const shares = after.listShares();
  expect(shares.every(({ note }) => note === 'upload')).toBe(true);
  expect(shares.flatMap((share) => share.matchIds).sort()).toEqual(matchIds);
  expect(after.uploadedDigests().size).toBe(MATCHES);
  after.close();
  expect(readdirSync(join(dataDir, 'uploads'))).toEqual([]);
  await intake.close();
  rmSync(folder, { recursive: true });
});
