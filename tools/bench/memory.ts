// Measures what the main process takes while nobody asks for anything, with 10,000 matches: memory and processor time.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { builtPage } from '../page/built-page.ts';
import { fillStore } from './full-store.ts';
import { type Measurement, withinLimit } from './measurement.ts';
import { openApplication } from './opened-application.ts';

const MATCHES = 10_000;

export async function bench(): Promise<Measurement[]> {
  await builtPage();
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    fillStore(dataDir, loadProtocol(), MATCHES);
    // Whoever compiles the sources takes memory for it, once.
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

/** In a process of its own, which holds nothing else. */
function run(dataDir: string, seconds: string): string {
  const { status, stdout } = spawnSync(process.execPath, [fileURLToPath(import.meta.url), dataDir, seconds], {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  if (status !== 0) throw new Error(`The application ended with code ${status}`);
  return stdout;
}

async function watchIdle(dataDir: string, seconds: number): Promise<void> {
  const { close } = await openApplication(dataDir);
  await sleep(seconds * 1000);
  const memoryMB = process.memoryUsage.rss() / 2 ** 20;
  const before = process.cpuUsage();
  await sleep(seconds * 1000);
  const { user, system } = process.cpuUsage(before);
  console.log(JSON.stringify({ memoryMB, processor: (user + system) / 1e4 / seconds }));
  await close();
}

if (import.meta.main) {
  const [, , dataDir = '', seconds] = process.argv;
  await watchIdle(dataDir, Number(seconds));
  process.exit();
}
