// Measures what the main process takes of the memory while nobody asks for anything, with 10,000 matches.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { builtPage } from '../page/built-page.ts';
import { eveningCapture } from './evening-capture.ts';
import { fillStore } from './full-store.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const MATCHES = 10_000;
const IMPORTED_MATCHES = 100;
const WATCHED = fileURLToPath(new URL('resident-memory.ts', import.meta.url));

export async function bench(): Promise<Measurement[]> {
  await builtPage();
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    fillStore(dataDir, loadProtocol(), MATCHES);
    // Whoever compiles the sources takes memory for it, once.
    run(WATCHED, dataDir);
    const { started, imported } = JSON.parse(run(WATCHED, dataDir, eveningCapture(IMPORTED_MATCHES)));
    return [
      withinLimit('the main process, half a minute after its start', started, 110, 'MB'),
      withinLimit('the main process, a minute after an import of 500 MB', imported, 170, 'MB'),
    ];
  } finally {
    rmSync(dataDir, { recursive: true, maxRetries: 5 });
  }
}

function run(...args: string[]): string {
  const { status, stdout } = spawnSync(process.execPath, args, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  if (status !== 0) throw new Error(`The application ended with code ${status}`);
  return stdout;
}
