// Measures how much memory and processor time the main process takes while nobody asks for anything, with 10,000 stored
// matches.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { builtPage } from '../page/built-page.ts';
import { fillStore } from './full-store.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const MATCHES = 10_000;
const WATCHED = fileURLToPath(new URL('idle-application.ts', import.meta.url));

export async function bench(): Promise<Measurement[]> {
  await builtPage();
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    fillStore(dataDir, MATCHES);
    // The first start compiles the sources, which takes memory. So the second start is measured.
    run(dataDir, '0');
    const { memoryMB, processor } = JSON.parse(run(dataDir, '30'));
    return [
      withinLimit('the main process, half a minute after its start', memoryMB, 110, 'MB'),
      withinLimit('the main process with an idle window, of one core', processor, 0.5, '%'),
    ];
  } finally {
    rmSync(dataDir, { recursive: true, maxRetries: 5 });
  }
}

function run(dataDir: string, seconds: string): string {
  const { status, stdout } = spawnSync(process.execPath, [WATCHED, dataDir, seconds], {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  if (status !== 0) throw new Error(`The application ended with code ${status}`);
  return stdout;
}
