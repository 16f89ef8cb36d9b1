// Captures a long evening live, and prints how much memory stays in use. It runs in a process of its own, so that
// nothing else is counted.
import { spawnSync } from 'node:child_process';
import { createReadStream, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { scripted } from '../../src/main/pipeline/test-capture.ts';
import { openPipeline } from '../../src/main/pipeline/test-pipeline.ts';
import { writeCapture } from '../traffic/capture.ts';
import { playEvening } from '../traffic/evening.ts';

/** The memory of heap and buffers in MB, after each of these numbers of live matches. */
export function heldAfter(matches: readonly number[]): number[] {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const path = join(folder, 'evening.pcapng');
  // A match is stored when the next one begins.
  const activities = Array.from({ length: Math.max(...matches) + 1 }, () => ({ kind: 'match' }) as const);
  writeCapture(playEvening({ activities }), path);
  const { stdout } = spawnSync(
    process.execPath,
    ['--expose-gc', fileURLToPath(import.meta.url), path, JSON.stringify(matches)],
    { encoding: 'utf8', stdio: ['ignore', 'pipe', 'inherit'] },
  );
  rmSync(folder, { recursive: true });
  return JSON.parse(stdout);
}

async function watch(path: string, matches: readonly number[]): Promise<number[]> {
  const { capture, factory } = scripted();
  await using at = openPipeline({ captureFactory: factory });
  const { pipeline } = at;
  await pipeline.runLive('eth0');
  const held: number[] = [];
  let written = 0;
  for await (const chunk of createReadStream(path)) {
    capture.write(chunk);
    written += chunk.length;
    while (pipeline.status().counters.bytes < written) await new Promise(setImmediate);
    if (pipeline.status().counters.matchesImported === matches[held.length]) held.push(await heldNow());
  }
  return held;
}

async function heldNow(): Promise<number> {
  // Node frees some memory only a moment after it has found it to be unused.
  for (let round = 0; round < 3; round++) {
    globalThis.gc!();
    await sleep(50);
  }
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / 1e6;
}

if (import.meta.main) {
  const [, , path = '', matches = ''] = process.argv;
  console.log(JSON.stringify(await watch(path, JSON.parse(matches))));
}
