/*
 * Runs the supervisor through starts, restarts, moves and stops, and checks the events, status and
 * output it gives. Questions of timing use fake children on a fake clock, so that minutes of
 * waiting pass at once and each exit comes when the test wants it. Questions of pipes, logs and
 * failing starts use real processes that run a small script in a temporary directory. In both
 * kinds the reader matters as much as the child: a test often ends by reading the joined output,
 * which closes cleanly after a stop and throws the failure after giving up.
 */
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { expectPrivate } from '../../../test/this-computer.ts';
import { captureCoded, captureText, describeExit } from './errors.ts';
import { DumpcapSupervisor, type SupervisorOptions } from './supervisor.ts';
import { scriptProgram } from './test-program.ts';
import type { ProcessStarter, SupervisorEvents } from './types.ts';

const IS_WINDOWS = process.platform === 'win32';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'supervisor-'));
});
afterEach(() => {
  // `faked` puts in the fake clock and never takes it out, so the real one is restored here for
  // the tests with real processes.
  vi.useRealTimers();
  rmSync(dir, { recursive: true, force: true });
});

/** A supervisor of a script that stands for the capture program. */
function scripted(script: string, options: Partial<SupervisorOptions> = {}): DumpcapSupervisor {
  // The options come last, so a test can replace even the program or the log path.
  return new DumpcapSupervisor({
    ...scriptProgram(dir, script),
    interfaceId: 'en0',
    logPath: join(dir, 'capture.log'),
    ...options,
  });
}

/** A child that ends when the test says so, or at one of the signals that it heeds. */
class FakeChild extends EventEmitter {
  readonly pid = 4242;
  readonly stdout = new PassThrough();
  /**
   * Holds `undefined` for a `kill()` without a signal, which is how the supervisor ends a child on
   * Windows.
   */
  readonly signals: (string | undefined)[] = [];
  readonly #heeds: Record<string, number>;

  constructor(heeds: Record<string, number>) {
    super();
    this.#heeds = heeds;
    // The supervisor waits for `spawn` only after it has been handed the child, so the event must
    // come later than the constructor. A microtask is late enough and does not depend on the fake
    // clock.
    queueMicrotask(() => this.emit('spawn'));
  }

  kill(signal?: string): boolean {
    this.signals.push(signal);
    // The key `terminate` stands for a kill without a named signal. A signal without a key is
    // recorded but has no effect, like one that a hanging program ignores.
    const code = this.#heeds[signal ?? 'terminate'];
    if (code !== undefined) this.end(code);
    return true;
  }

  end(code: number): void {
    // Without this the joined output would go on waiting for more from a child that is gone.
    this.stdout.end();
    this.emit('exit', code, null);
  }
}

/** A started supervisor of fake children, on a clock that the test turns. */
async function faked(heeds: Record<string, number> = {}, options: Partial<SupervisorOptions> = {}) {
  // `Date` has to move along with the timers, because the length of a run and the time left until
  // a restart are both worked out from it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const children: FakeChild[] = [];
  const startProcess = (() => {
    const child = new FakeChild(heeds);
    children.push(child);
    return child;
  }) as unknown as ProcessStarter;
  const supervisor = new DumpcapSupervisor({
    dumpcapPath: '/usr/bin/dumpcap',
    interfaceId: 'en0',
    logPath: join(dir, 'capture.log'),
    pidPath: null,
    startProcess,
    ...options,
  });
  const delays: number[] = [];
  // Kept in seconds, so the expected rows below read as 1, 2, 4 and so on.
  supervisor.on('restarting', ({ delayMs }) => delays.push(delayMs / 1000));
  await supervisor.start();
  /** Lets the newest child run for some time and fail; then waits for its successor. */
  const failAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    children.at(-1)!.end(1);
    // Lets the supervisor handle the exit. Only then does its pause exist, and with it the time
    // that the next line reads from the status. After giving up there is no pause, and nothing is
    // waited for.
    await vi.advanceTimersByTimeAsync(0);
    await vi.advanceTimersByTimeAsync(supervisor.status().nextRestartInMs ?? 0);
  };
  return { supervisor, children, delays, failAfter };
}

/**
 * Adds up the bytes of each child apart. Generations count from 1, so the first child's sum is at
 * index 0. An error of the stream is returned beside the sums, which keeps what was read before
 * it.
 */
async function read(supervisor: DumpcapSupervisor) {
  const lengths: number[] = [];
  let failure: unknown = null;
  try {
    for await (const chunk of supervisor.bytes()) {
      const place = supervisor.deliveringGeneration - 1;
      lengths[place] = (lengths[place] ?? 0) + chunk.length;
    }
  } catch (error) {
    failure = error;
  }
  return { lengths, failure };
}

test('ten quick exits in a row are restarted ever later, then end the capture', async () => {
  const { supervisor, children, delays, failAfter } = await faked();
  const failed: SupervisorEvents['failed'][] = [];
  supervisor.on('failed', (event) => failed.push(event));
  for (let i = 0; i < 10; i += 1) await failAfter(0);
  // The delay is 1 s doubled for each earlier failure in the row: the sixth would be 32 s and is
  // cut to 30. The tenth failure gives up instead of waiting, so ten children make only nine
  // delays and nine restarts.
  expect(delays).toEqual([1, 2, 4, 8, 16, 30, 30, 30, 30]);
  expect(children).toHaveLength(10);
  const message = `Dumpcap exited 10 times in a row within a minute of starting; giving up. Last exit: code 1. See ${join(dir, 'capture.log')}.`;
  expect(failed).toMatchObject([{ message, consecutiveFailures: 10 }]);
  expect(supervisor.status()).toMatchObject({ state: 'failed', restarts: 9, error: message, pid: null });
  // The reader comes only after the capture has failed and still learns why.
  expect((await read(supervisor)).failure).toMatchObject({ code: 'gave-up', message, params: { n: 10 } });
  // A stop cannot turn a failed capture into a stopped one; it reports the last exit and sends no
  // signal.
  expect(await supervisor.stop()).toMatchObject({ graceful: false, escalation: 'none', exit: { code: 1 } });
});

test('a capture goes on without its log while the data directory is away', async () => {
  const { supervisor, children, failAfter } = await faked();
  // The log can no longer be opened now. That would fail a first start, but a restart goes on
  // without it.
  rmSync(dir, { recursive: true });
  await failAfter(0);
  expect(children).toHaveLength(2);
  expect(supervisor.status()).toMatchObject({ state: 'running', restarts: 1 });
});

test('a run of a minute opens a new row of failures', async () => {
  const { supervisor, delays, failAfter } = await faked();
  for (let i = 0; i < 4; i += 1) await failAfter(0);
  // Just short of the healthy minute, so this exit is the fifth in the row and waits 16 s. The
  // next run lasts the full 60 s, and its exit counts as the first of a new row, not as none.
  await failAfter(59_900);
  expect(supervisor.status().consecutiveFailures).toBe(5);
  await failAfter(60_000);
  expect(supervisor.status().consecutiveFailures).toBe(1);
  expect(delays).toEqual([1, 2, 4, 8, 16, 1]);
});

test('a capture that moves goes on at once in a new child, which is no failure', async () => {
  const system = { platform: 'linux' } as const;
  // The child heeds SIGINT, so a move ends it without waiting for harder means.
  const { supervisor, children, delays, failAfter } = await faked({ SIGINT: 0 }, { system });
  const adapters: string[] = [];
  // The adapter is the second argument, after `-i`. The listener comes after the first start, so
  // it hears of the later children only.
  supervisor.on('started', ({ argv }) => adapters.push(argv[1]!));
  for (let i = 0; i < 4; i += 1) await failAfter(0);
  // The adapter is pulled out: its child ends, and the supervisor waits before it starts the next one.
  children.at(-1)!.end(1);
  await vi.advanceTimersByTimeAsync(0);
  // No child is running, so the move cuts the 16 s pause short and the next child starts on en1
  // with the clock standing still.
  supervisor.moveTo('en1');
  await vi.advanceTimersByTimeAsync(0);
  // Now a child is running. It gets SIGINT, and its exit leads straight to the next start, without
  // a pause or a counted failure.
  supervisor.moveTo('en2');
  await vi.advanceTimersByTimeAsync(0);
  expect(adapters.slice(-3)).toEqual(['en0', 'en1', 'en2']);
  expect(children.at(-2)!.signals).toEqual(['SIGINT']);
  expect(supervisor.status()).toMatchObject({ state: 'running', interfaceId: 'en2', consecutiveFailures: 0 });
  await failAfter(0);
  // The fifth delay was announced before the move cut it short. The last is 1 s again, because a
  // move sets the count of failures back to zero.
  expect(delays).toEqual([1, 2, 4, 8, 16, 1]);
});

// Each row gives the platform, the exit code for each signal that the child heeds, and then the
// expected means, grace and signals sent. Only exit code 0 after SIGINT is graceful: code 2 is
// not, nor is any end on Windows. A child that heeds nothing still gets a result, with no exit in
// it.
test.each([
  ['linux', { SIGINT: 0 }, 'sigint', true, ['SIGINT']],
  ['linux', { SIGINT: 2 }, 'sigint', false, ['SIGINT']],
  ['darwin', { SIGTERM: 0 }, 'sigterm', false, ['SIGINT', 'SIGTERM']],
  ['linux', { SIGKILL: 0 }, 'sigkill', false, ['SIGINT', 'SIGTERM', 'SIGKILL']],
  ['linux', {}, 'sigkill', false, ['SIGINT', 'SIGTERM', 'SIGKILL']],
  ['win32', { terminate: 1 }, 'kill', false, [undefined]],
  ['win32', {}, 'kill', false, [undefined]],
] as const)(
  'on %s a child that heeds %j is ended',
  async (platform, heeds, escalation, graceful, signals) => {
    const { supervisor, children } = await faked(heeds, { system: { platform } });
    const reading = read(supervisor);
    const stopping = supervisor.stop();
    // Callers share one promise, so a second stop sends no signals of its own.
    expect(supervisor.stop()).toBe(stopping);
    expect(supervisor.status().state).toBe('stopping');
    // Enough for the three waits of 5 s that a child which heeds nothing uses up.
    await vi.advanceTimersByTimeAsync(15_000);
    const heeded = Object.values(heeds)[0];
    const exit = heeded === undefined ? null : expect.objectContaining({ code: heeded });
    expect(await stopping).toEqual({ graceful, escalation, exit });
    expect(children[0]?.signals).toEqual(signals);
    // Even a child that never ends leaves its reader with an ended stream.
    expect(await reading).toEqual({ lengths: [], failure: null });
    expect(supervisor.status()).toMatchObject({ state: 'stopped', restarts: 0 });
  },
);

test('a stop is final, whenever it comes', async () => {
  const idle = scripted('');
  // With no child there is nothing to end, so a stop before the start is graceful and has no exit
  // to tell of.
  expect(await idle.stop()).toEqual({ graceful: true, escalation: 'none', exit: null });
  await expect(idle.start()).rejects.toThrow('Capture supervisor already stopped.');

  const early = scripted('');
  // Not awaited yet, so that the stop falls into the middle of the start. Off Windows, `start` is
  // then still looking for a leftover program; it finds the capture over and returns without
  // launching anything or failing.
  const starting = early.start();
  await early.stop();
  await starting;
  expect(early.status()).toMatchObject({ state: 'stopped', pid: null });
  // Elsewhere, a program that an earlier run left behind is looked for first.
  expect(existsSync(join(dir, 'capture.log'))).toBe(IS_WINDOWS);

  const { supervisor, children, failAfter } = await faked();
  // One listener that throws must not keep the next one from hearing of the exit.
  supervisor.on('exited', () => {
    throw new Error('a listener of little use');
  });
  // The child is already gone when this runs, so the stop takes effect at once and the supervisor
  // returns before it sets up a pause.
  supervisor.on('exited', () => void supervisor.stop());
  await failAfter(0);
  // Longer than the longest delay, so a restart that was still planned would show as a second
  // child.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(children).toHaveLength(1);
  expect(supervisor.status()).toMatchObject({ state: 'stopped', nextRestartInMs: null });
});

test('a slow reader gets all that each child wrote, one child after the other', async () => {
  const supervisor = scripted('process.stdout.write(Buffer.alloc(60_000)); process.exitCode = 1;', {
    restart: { initialDelayMs: 1, giveUpAfter: 3 },
  });
  const exited = new Promise((resolve) => supervisor.on('exited', resolve));
  await supervisor.start();
  await exited;
  await new Promise((resolve) => setTimeout(resolve, 50));
  // The first child has exited, but its output still waits for a reader, and the generation
  // follows what is delivered, not what runs.
  expect(supervisor.deliveringGeneration).toBe(0);
  const { lengths, failure } = await read(supervisor);
  expect(lengths).toEqual([60_000, 60_000, 60_000]);
  expect(failure).toMatchObject({ code: 'gave-up' });
  expect(supervisor.status().bytes).toBe(180_000);
  // The call itself throws, before anything is iterated.
  expect(() => supervisor.bytes()).toThrow('bytes() may be iterated by one consumer only.');
});

test('a reader that leaves stops the capture, whose last output is thrown away', async () => {
  // Unless somebody reads on, the last megabyte never fits into the pipe and the script never ends.
  const supervisor = scripted(
    `process.on('SIGINT', () => process.stdout.write(Buffer.alloc(1e6), () => process.exit(0)));
     console.log('begun');
     setInterval(() => {}, 1000);`,
  );
  await supervisor.start();
  // Leaving the loop stops the capture by itself; the `stop()` below only gives the result of
  // that.
  for await (const chunk of supervisor.bytes()) {
    expect(String(chunk)).toBe('begun\n');
    break;
  }
  // On Windows the kill ends the script outright, so its handler for SIGINT never runs.
  const end = IS_WINDOWS ? { graceful: false, escalation: 'kill' } : { graceful: true, escalation: 'sigint' };
  expect(await supervisor.stop()).toMatchObject(end);
});

test('a program that vanishes counts as failing, and its words tell so', async () => {
  // The script deletes itself, so the first child runs and exits with code 1, while the second and
  // third cannot be started. Those count as failures too, and the third ends the capture.
  const supervisor = scripted(
    "console.error('oops'); require('node:fs').rmSync(__filename); process.exitCode = 1;",
    { restart: { initialDelayMs: 1, giveUpAfter: 3 } },
  );
  const tails: string[] = [];
  supervisor.on('exited', ({ exit }) => tails.push(exit.stderrTail));
  await supervisor.start();
  const program = join(dir, 'program.cjs');
  const log = join(dir, 'capture.log');
  const { failure } = await read(supervisor);
  const unstartable = `Dumpcap could not be started: spawn ${program} ENOENT.`;
  // The last exit is nested as coded words of its own, so the reason for the failed start keeps
  // its code and params beside the finished text.
  const words = captureText(failure);
  expect(typeof words === 'object' && captureCoded(words)).toEqual({
    code: 'pipeline.capture.gave-up-unstartable',
    params: {
      n: 3,
      log,
      failure: {
        code: 'pipeline.capture.unstartable',
        params: { error: `spawn ${program} ENOENT` },
        text: unstartable,
      },
    },
    text: `Dumpcap exited 3 times in a row within a minute of starting; giving up. Last exit: ${unstartable}. See ${log}.`,
  });

  expect(tails[0]).toMatch(/oops$/);
  const command = `${program} -i en0 -f tcp portrange 9300-9400 -p -q -s 0 -B 32 -w -`;
  // The time at the head of each entry differs from run to run and is cut off before comparing.
  const lines = readFileSync(log, 'utf8')
    .replace(/^--- \S+Z /gm, '')
    .split('\n');
  // An entry is written before its child is started, so the two that never ran have one as well.
  // Only the first child lived to add a line.
  expect(lines).toEqual([
    `orvane capture start: ${command}`,
    'oops',
    `orvane capture restart: ${command}`,
    `orvane capture restart: ${command}`,
    '',
  ]);
  expectPrivate(log);
});

test('a first child that cannot start is the caller’s failure', async () => {
  // A failed first start rejects and ends the capture at once; the tries and delays are for
  // restarts only.
  const missing = scripted('', { dumpcapPath: '/nowhere' });
  await expect(missing.start()).rejects.toMatchObject({ code: 'spawn-failed', key: 'unstartable' });
  expect(missing.status()).toMatchObject({ state: 'failed', pid: null });
  // The directory `none` does not exist. The first start insists on its log, where a restart would
  // go on without one.
  const logless = scripted('exit 0', { logPath: join(dir, 'none', 'capture.log') });
  await expect(logless.start()).rejects.toMatchObject({ code: 'spawn-failed', key: 'log-unopenable' });
});

test('an exit is told with what the capture program complained of in that run', async () => {
  const exits: string[] = [];
  // For each run, the exit code and what the script writes to its error output.
  const runs = [
    [1, "Capturing on 'en0'\ndumpcap: You do not have permission to capture on device en0.\nmore"],
    [0, 'File: -\ndumpcap: The network adapter en0 is no longer attached.\nPackets captured: 0'],
    [1, ''],
  ] as const;
  // Each run is a new process, so the count is kept on disk: every run adds one dot to a file, and
  // the size of that file less one picks the entry. Giving up after as many failures as there are
  // entries ends the reading.
  const supervisor = scripted(
    `const { appendFileSync, statSync } = require('node:fs');
     appendFileSync(__filename + '.runs', '.');
     const [code, words] = ${JSON.stringify(runs)}[statSync(__filename + '.runs').size - 1];
     console.error(words);
     process.exitCode = code;`,
    { restart: { initialDelayMs: 1, giveUpAfter: runs.length } },
  );
  supervisor.on('exited', ({ exit }) => exits.push(describeExit(exit)));
  await supervisor.start();
  await read(supervisor);
  // The complaint is picked out from the lines around it and loses its full stop. The runs share
  // one log, yet the third, which wrote only an empty line, does not repeat the words of the
  // second.
  expect(exits).toEqual([
    'code 1: dumpcap: You do not have permission to capture on device en0',
    'code 0: dumpcap: The network adapter en0 is no longer attached',
    'code 1',
  ]);
});
