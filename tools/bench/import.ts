// Measures an import, from the capture file to the stored matches. Two programs that read the same file are measured
// for comparison: sha256sum, which only reads its bytes, and tshark, which follows its first connection. The same
// import is also measured in the application's window.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { Pipeline } from '../../src/main/pipeline/pipeline.ts';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { openApplication } from '../opened-application.ts';
import { builtPage } from '../page/built-page.ts';
import { eveningCapture } from './evening-capture.ts';
import { type Measurement, withinLimit } from './measurement.ts';

const MATCHES = 100;
const SELF = fileURLToPath(import.meta.url);
/**
 * How many rounds are measured. Each program runs once in every round, so that all meet the same load. The fastest
 * round of each counts.
 */
const ROUNDS = 3;

interface Reading {
  ms: number;
  peakMB: number;
}

export async function bench(): Promise<Measurement[]> {
  await builtPage();
  const capture = eveningCapture(MATCHES);
  const hashing: number[] = [];
  const following: number[] = [];
  const readings: Reading[] = [];
  const inWindow: Reading[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    hashing.push(run('sha256sum', [capture]).ms);
    following.push(run('tshark', ['-q', '-z', 'follow,tcp,raw,0', '-r', capture]).ms);
    // The import runs in a process of its own, since peak memory counts from the start of a process.
    readings.push(JSON.parse(run(process.execPath, [SELF, capture]).output));
    inWindow.push(JSON.parse(run(process.execPath, [SELF, capture, '--window']).output));
  }
  const ms = Math.min(...readings.map((reading) => reading.ms));
  const windowMs = Math.min(...inWindow.map((reading) => reading.ms));
  const peakMB = Math.max(...readings.map((reading) => reading.peakMB));
  const work = 'import of 500 MB';
  return [
    { work, measured: ms, unit: 'ms', against: 'sha256sum', reference: Math.min(...hashing), bar: 2 },
    { work, measured: ms, unit: 'ms', against: 'tshark', reference: Math.min(...following), bar: 0.2 },
    {
      work: `${work} in the window`,
      measured: windowMs,
      unit: 'ms',
      against: 'the terminal',
      reference: ms,
      bar: 1.3,
    },
    withinLimit(`${work}, peak memory`, peakMB, 200, 'MB'),
  ];
}

function run(program: string, args: string[]): { ms: number; output: string } {
  const start = performance.now();
  const { status, stdout, stderr, error } = spawnSync(program, args, {
    encoding: 'utf8',
    maxBuffer: Number.POSITIVE_INFINITY,
  });
  if (error) throw error;
  if (status !== 0) throw new Error(`${program} failed: ${stderr}`);
  return { ms: performance.now() - start, output: stdout };
}

async function importInWindow(path: string, dataDir: string): Promise<number> {
  const { importCapture, close } = await openApplication(dataDir);
  const start = performance.now();
  const matches = await importCapture(path);
  const ms = performance.now() - start;
  await close();
  if (matches !== MATCHES) throw new Error(`${matches} matches of ${MATCHES} were stored`);
  return ms;
}

async function importOnce(path: string, dataDir: string): Promise<number> {
  const { schemas, lookups, unitName } = loadProtocol();
  const store = Store.open({ dataDir, unitName });
  const pipeline = new Pipeline({ dataDir, store, schemas, lookups });
  const start = performance.now();
  const { matches, warnings } = await pipeline.runFile(path);
  const ms = performance.now() - start;
  await pipeline.close();
  store.close();
  const stored = matches.filter(({ status }) => status === 'imported').length;
  if (stored !== MATCHES || warnings.length > 0)
    throw new Error(`${stored} matches of ${MATCHES} were stored`);
  return ms;
}

if (import.meta.main) {
  const [, , capture = '', how] = process.argv;
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const ms = await (how === '--window' ? importInWindow : importOnce)(capture, dataDir);
  rmSync(dataDir, { recursive: true, maxRetries: 5 });
  const reading: Reading = { ms, peakMB: process.resourceUsage().maxRSS / 1024 };
  console.log(JSON.stringify(reading));
}
