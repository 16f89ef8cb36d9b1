// Measures the road from capture bytes to frames, and on to their decoded bodies, beside sha256sum, which only reads
// the same file.
import { spawnSync } from 'node:child_process';
import { closeSync, openSync, readSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { FeederChain } from '@orvane/capture';
import { type Measurement, withinLimit } from './measurement.ts';
import { seasonCapture } from './season-capture.ts';

/** In turns, so that both meet the same load; the best of each counts. */
const ROUNDS = 8;
const CHUNK_BYTES = 65_536;

interface Reading {
  ms: number;
  peakMB: number;
}

export async function bench(): Promise<Measurement[]> {
  const capture = seasonCapture();
  const hashing: number[] = [];
  const readings: Reading[] = [];
  const decoding: Reading[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    output('sha256sum', [capture]);
    hashing.push(performance.now() - start);
    // A process of its own: peak memory counts from a process's start.
    readings.push(read(capture));
    decoding.push(read(capture, 'bodies'));
  }
  const besideHashing = (work: string, rounds: readonly Reading[], bar: number): Measurement => ({
    work,
    measured: Math.min(...rounds.map(({ ms }) => ms)),
    unit: 'ms',
    against: 'sha256sum',
    reference: Math.min(...hashing),
    bar,
  });
  return [
    besideHashing('capture to frames', readings, 1),
    besideHashing('capture to decoded bodies', decoding, 3),
    withinLimit(
      'capture to frames, peak memory',
      Math.max(...readings.map(({ peakMB }) => peakMB)),
      200,
      'MB',
    ),
  ];
}

function read(...args: string[]): Reading {
  return JSON.parse(output(process.execPath, [fileURLToPath(import.meta.url), ...args]));
}

function output(program: string, args: string[]): string {
  const { status, stdout, stderr, error } = spawnSync(program, args, { encoding: 'utf8' });
  if (error) throw error;
  if (status !== 0) throw new Error(`${program} failed: ${stderr}`);
  return stdout;
}

function readFrames(path: string, withBodies: boolean): Reading {
  const start = performance.now();
  const chain = new FeederChain();
  const chunk = new Uint8Array(CHUNK_BYTES);
  const file = openSync(path, 'r');
  for (let length = readSync(file, chunk); length > 0; length = readSync(file, chunk)) {
    const events = chain.feed(chunk.subarray(0, length));
    if (!withBodies) continue;
    for (const event of events) {
      if (event.kind === 'frame' && event.transportBody === null) throw new Error(`${event.transportError}`);
    }
  }
  closeSync(file);
  chain.close();
  if (chain.framer.stats.frames === 0) throw new Error(`${path} holds no frames`);
  return { ms: performance.now() - start, peakMB: process.resourceUsage().maxRSS / 1024 };
}

if (import.meta.main) console.log(JSON.stringify(readFrames(process.argv[2]!, process.argv[3] === 'bodies')));
