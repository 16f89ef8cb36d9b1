// Measures what a live capture costs: the processor time of Orvane and of the capture program during one match, and the
// memory that is still in use after many matches.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { Store } from '@orvane/store';
import { Pipeline } from '../../src/main/pipeline/pipeline.ts';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { hearingOnlyThis } from '../traffic/deaf-dumpcap.ts';
import { playLive } from '../traffic/live.ts';
import { playScenario } from '../traffic/scenarios.ts';
import { heldAfter } from './long-evening.ts';
import { type Measurement, withinLimit } from './measurement.ts';

/**
 * The match is played this many times as fast as a person would play it. Its cost is then divided by the time that a
 * real match takes.
 */
const SPEED = 40;
/** Linux counts processor time in this unit. */
const TICKS_PER_SECOND = 100;

const FEW_MATCHES = 40;
const MANY_MATCHES = 240;

export async function bench(): Promise<Measurement[]> {
  const [few, many] = heldAfter([FEW_MATCHES, MANY_MATCHES]) as [number, number];
  const memory: Measurement = {
    work: `heap and buffers after ${MANY_MATCHES} live matches`,
    measured: many,
    unit: 'MB',
    against: `after ${FEW_MATCHES}`,
    reference: few,
    bar: 1.1,
  };
  return [memory, ...(await processorCost())];
}

async function processorCost(): Promise<Measurement[]> {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) {
    console.error('  left out: capturing on the loopback adapter needs Linux and root');
    return [];
  }
  const programs = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const watcher = spawn(process.execPath, [fileURLToPath(import.meta.url)], {
    stdio: ['pipe', 'pipe', 'inherit'],
    // Tests may be playing matches on this computer too.
    env: { ...process.env, PATH: hearingOnlyThis(programs) },
  });
  const answers = createInterface({ input: watcher.stdout })[Symbol.asyncIterator]();
  await answers.next();
  const played = playScenario('match', { start: Date.now() });
  await playLive(played, { speed: SPEED });
  const seconds = (played.frames.at(-1)!.at - played.frames[0]!.at) / 1e6;
  watcher.stdin.end();
  const { value: cost } = await answers.next();
  await once(watcher, 'exit');
  rmSync(programs, { recursive: true });
  return [withinLimit('a live capture in a match, of one core', (100 * Number(cost)) / seconds, 3, '%')];
}

/**
 * Captures until this process's standard input ends, then prints how many seconds of processor time the capture took.
 */
async function watch(): Promise<void> {
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  const { schemas, lookups, unitName } = loadProtocol();
  const store = Store.open({ dataDir, unitName });
  const pipeline = new Pipeline({ dataDir, store, schemas, lookups });
  const { state, lastError } = await pipeline.runLive('lo');
  if (state !== 'capturing') throw new Error(lastError?.text);
  // The capture program first writes the head of its file. From then on, it hears everything.
  while (pipeline.status().counters.bytes === 0) await new Promise((done) => setTimeout(done, 20));
  const start = process.cpuUsage();
  console.log('capturing');

  process.stdin.resume();
  await once(process.stdin, 'end');
  const dumpcap = JSON.parse(readFileSync(join(dataDir, 'logs/dumpcap.pid'), 'utf8')).pid;
  const dumpcapSeconds = processorSeconds(dumpcap);
  const { counters } = await pipeline.stop();
  const { user, system } = process.cpuUsage(start);
  await pipeline.close();
  store.close();
  rmSync(dataDir, { recursive: true });
  if (counters.matchesImported !== 1) throw new Error(`${counters.matchesImported} matches were stored`);
  console.log((user + system) / 1e6 + dumpcapSeconds);
}

function processorSeconds(pid: number): number {
  // The program's name stands in brackets before the numbers, and may contain spaces.
  const numbers = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ');
  return (Number(numbers[11]) + Number(numbers[12])) / TICKS_PER_SECOND;
}

if (import.meta.main) await watch();
