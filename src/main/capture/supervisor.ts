// Keeps the capture program running on one adapter: restarts it, gives up on it, and stops it.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pid as ownPid } from 'node:process';
import { errorMessage } from '@orvane/base';
import { Listeners } from '../contracts/listeners.ts';
import { childLogTail, openChildLog } from './child-log.ts';
import { CAPTURE_FILTER, dumpcapArgv } from './dumpcap.ts';
import { CaptureError, captureFailure, captureText, describeExit } from './errors.ts';
import { JoinedOutput } from './joined-output.ts';
import {
  clearChildPid,
  DUMPCAP_PID_FILE,
  endLeftoverDumpcap,
  type LeftoverEnv,
  writeChildPid,
} from './leftover.ts';
import type {
  CaptureSupervisor,
  ExitInfo,
  ProcessStarter,
  StopResult,
  SupervisorEvents,
  SupervisorListener,
  SupervisorSpec,
  SupervisorState,
  SupervisorStatus,
} from './types.ts';

interface RestartPolicy {
  /** Doubled with each further failure in a row, up to the longest delay. */
  initialDelayMs: number;
  maxDelayMs: number;
  /** How many failures in a row end the capture. */
  giveUpAfter: number;
  /** After a child that ran this long, failures are counted anew. */
  healthyRunMs: number;
}

/** How long each means of stopping a child is given to work. */
export interface StopTimeouts {
  sigintMs: number;
  sigtermMs: number;
  sigkillMs: number;
}

const DEFAULT_RESTART_POLICY: RestartPolicy = {
  initialDelayMs: 1_000,
  maxDelayMs: 30_000,
  giveUpAfter: 10,
  healthyRunMs: 60_000,
};
const DEFAULT_STOP_TIMEOUTS: StopTimeouts = { sigintMs: 5_000, sigtermMs: 5_000, sigkillMs: 5_000 };

/** The application keeps all defaults but the time for stopping; tests set the others. */
export interface SupervisorOptions extends SupervisorSpec {
  captureFilter?: string;
  restart?: Partial<RestartPolicy>;
  stopTimeouts?: Partial<StopTimeouts>;
  /** Where the running child is recorded: beside the log unless named, nowhere when null. */
  pidPath?: string | null;
  startProcess?: ProcessStarter;
  system?: Partial<LeftoverEnv>;
}

interface Child {
  process: ChildProcess;
  startedAtMs: number;
  exit: Promise<ExitInfo>;
}

/** How a child ended, or why it could not begin. */
interface Ending {
  code?: number | null;
  signal?: string | null;
  failure?: CaptureError;
}

export class DumpcapSupervisor implements CaptureSupervisor {
  readonly #captureFilter: string;
  #spec: SupervisorSpec;
  readonly #restart: RestartPolicy;
  readonly #stopTimeouts: StopTimeouts;
  readonly #pidPath: string | null;
  readonly #system: Partial<LeftoverEnv>;
  readonly #startProcess: ProcessStarter;
  /** Has no log: the pipeline listens, and logs these events itself. */
  readonly #listeners = new Listeners<SupervisorEvents>(() => {});

  #state: SupervisorState = 'idle';
  #live: Child | null = null;
  #restarts = 0;
  #consecutiveFailures = 0;
  #lastExit: ExitInfo | null = null;
  #failure: CaptureError | null = null;
  #pause: { until: number; end: () => void } | null = null;
  /** Whether the running child is ended only to make room for one on another adapter. */
  #isMoving = false;
  #stopped: Promise<StopResult> | null = null;

  /** When the reader leaves the stream, the capture ends. */
  readonly #output = new JoinedOutput(() => {
    if (!this.#isOver()) void this.stop();
  });

  constructor(options: SupervisorOptions) {
    const { dumpcapPath, interfaceId, logPath, captureFilter = CAPTURE_FILTER } = options;
    this.#spec = { dumpcapPath, interfaceId, logPath };
    this.#captureFilter = captureFilter;
    this.#restart = { ...DEFAULT_RESTART_POLICY, ...options.restart };
    this.#stopTimeouts = { ...DEFAULT_STOP_TIMEOUTS, ...options.stopTimeouts };
    this.#system = { platform: process.platform, ...options.system };
    const pidPath =
      options.pidPath === undefined ? join(dirname(logPath), DUMPCAP_PID_FILE) : options.pidPath;
    this.#pidPath = this.#system.platform === 'win32' ? null : pidPath;
    this.#startProcess = options.startProcess ?? spawn;
  }

  status(): SupervisorStatus {
    return {
      state: this.#state,
      pid: this.#live?.process.pid ?? null,
      ...this.#spec,
      argv: this.#argv(),
      startedAt: this.#live && isoTime(this.#live.startedAtMs),
      bytes: this.#output.bytes,
      chunks: this.#output.chunks,
      restarts: this.#restarts,
      consecutiveFailures: this.#consecutiveFailures,
      lastExit: this.#lastExit,
      nextRestartInMs: this.#pause && Math.max(0, this.#pause.until - Date.now()),
      error: this.#failure?.message ?? null,
    };
  }

  on<Event extends keyof SupervisorEvents>(event: Event, listener: SupervisorListener<Event>): () => void {
    return this.#listeners.on(event, listener);
  }

  bytes(): AsyncIterable<Uint8Array> {
    return this.#output.read();
  }

  get deliveringGeneration(): number {
    return this.#output.generation;
  }

  // ---- The life of a capture. ----

  async start(): Promise<void> {
    if (this.#state !== 'idle') {
      throw new CaptureError('already-started', `Capture supervisor already ${this.#state}.`);
    }
    this.#state = 'starting';
    if (this.#pidPath !== null) {
      const leftover = await endLeftoverDumpcap(this.#pidPath, this.#system);
      if (leftover) this.#listeners.emit('leftover', leftover);
      if (this.#isOver()) return;
    }
    try {
      const { exit } = await this.#startChild();
      void this.#keepRunning(exit);
    } catch (error) {
      this.#finish('failed', error as CaptureError);
      throw error;
    }
  }

  moveTo(interfaceId: string): void {
    this.#spec = { ...this.#spec, interfaceId };
    this.#consecutiveFailures = 0;
    // Either a child runs and is replaced, or the next one is waited for and now starts at once.
    this.#pause?.end();
    this.#isMoving = this.#live !== null;
    if (this.#live) void this.#end(this.#live);
  }

  /** Starts the program again after every exit that nobody asked for, until it gives up. */
  async #keepRunning(firstExit: Promise<ExitInfo>): Promise<void> {
    for (let exit = await firstExit; ; exit = await this.#restartChild()) {
      this.#lastExit = exit;
      if (this.#state === 'stopping' || this.#isOver()) {
        this.#listeners.emit('exited', { exit, expected: true, willRestart: false });
        return;
      }
      if (this.#isMoving) this.#listeners.emit('exited', { exit, expected: true, willRestart: true });
      else await this.#pauseAfterFailure(exit);
      this.#isMoving = false;
      // A listener may have stopped the capture, and anybody may while it pauses.
      if (this.#isOver()) return;
    }
  }

  /** Waits before the next try, longer after each failure in a row. After too many, the capture ends instead. */
  async #pauseAfterFailure(exit: ExitInfo): Promise<void> {
    const { initialDelayMs, maxDelayMs, giveUpAfter, healthyRunMs } = this.#restart;
    this.#consecutiveFailures = exit.ranMs >= healthyRunMs ? 1 : this.#consecutiveFailures + 1;
    const consecutiveFailures = this.#consecutiveFailures;
    if (consecutiveFailures >= giveUpAfter) {
      this.#giveUp(exit);
      return;
    }
    this.#listeners.emit('exited', { exit, expected: false, willRestart: true });
    if (this.#isOver()) return;
    const delayMs = Math.min(maxDelayMs, initialDelayMs * 2 ** (consecutiveFailures - 1));
    const pause = this.#pauseFor(delayMs);
    this.#state = 'restarting';
    this.#listeners.emit('restarting', { attempt: this.#restarts + 1, delayMs, consecutiveFailures, exit });
    await pause;
  }

  #pauseFor(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        this.#pause = null;
        resolve();
      };
      const timer = setTimeout(end, ms);
      this.#pause = { until: Date.now() + ms, end };
    });
  }

  /** The exit of the next child. One that cannot be started has failed like any other. */
  async #restartChild(): Promise<ExitInfo> {
    this.#restarts += 1;
    const startedAtMs = Date.now();
    try {
      const { exit } = await this.#startChild();
      return await exit;
    } catch (error) {
      return this.#exitInfo(startedAtMs, { failure: error as CaptureError });
    }
  }

  #giveUp(exit: ExitInfo): void {
    const n = this.#consecutiveFailures;
    const log = this.#spec.logPath;
    const failure = exit.failure
      ? captureFailure('gave-up', 'gave-up-unstartable', { n, failure: exit.failure, log })
      : captureFailure('gave-up', 'gave-up', { n, exit: describeExit(exit), log });
    this.#finish('failed', failure);
    this.#listeners.emit('exited', { exit, expected: false, willRestart: false });
    this.#listeners.emit('failed', { message: failure.message, consecutiveFailures: n, exit });
  }

  #isOver(): boolean {
    return this.#state === 'stopped' || this.#state === 'failed';
  }

  #finish(state: 'stopped' | 'failed', failure: CaptureError | null = null): void {
    if (this.#isOver()) return;
    this.#state = state;
    this.#failure = failure;
    this.#pause?.end();
    this.#output.end(failure);
  }

  // ---- One child. ----

  /** Resolves once the child runs, and fails with a `CaptureError` when it cannot. */
  async #startChild(): Promise<Child> {
    const startedAtMs = Date.now();
    const process = this.#launch(startedAtMs);
    this.#output.add(process, this.#restarts + 1);
    const exited = Promise.withResolvers<ExitInfo>();
    const child = { process, startedAtMs, exit: exited.promise };
    this.#live = child;
    const end = (ending: Ending) => {
      this.#live = null;
      if (this.#pidPath !== null && process.pid !== undefined) clearChildPid(this.#pidPath, process.pid);
      exited.resolve(this.#exitInfo(startedAtMs, ending));
    };
    process.once('exit', (code, signal) => end({ code, signal }));
    // Once a child runs, an error only says that a signal could not be sent.
    process.on('error', () => {});
    try {
      await once(process, 'spawn');
    } catch (error) {
      const failure = unstartable(error);
      end({ failure });
      throw failure;
    }
    this.#noteRunning(child);
    return child;
  }

  #launch(startedAtMs: number): ChildProcess {
    const { dumpcapPath, logPath } = this.#spec;
    const isFirst = this.#restarts === 0;
    const what = `orvane capture ${isFirst ? 'start' : 'restart'}`;
    let log: number | 'ignore' = 'ignore';
    try {
      log = openChildLog(logPath, `${isoTime(startedAtMs)} ${what}: ${this.#command()}`);
    } catch (error) {
      // A restart goes on without a log: a full disk, or a data directory that was moved away, must not cost the
      // matches that are played meanwhile.
      if (isFirst) throw error;
    }
    try {
      return this.#startProcess(dumpcapPath, this.#argv(), {
        stdio: ['ignore', 'pipe', log],
        windowsHide: true,
      });
    } catch (error) {
      throw unstartable(error);
    } finally {
      if (log !== 'ignore') closeSync(log);
    }
  }

  #argv(): string[] {
    return dumpcapArgv(this.#spec.interfaceId, this.#captureFilter);
  }

  /** As the log and the process list show it. */
  #command(): string {
    return [this.#spec.dumpcapPath, ...this.#argv()].join(' ');
  }

  #noteRunning({ process, startedAtMs }: Child): void {
    const pid = process.pid ?? null;
    if (this.#state !== 'stopping' && !this.#isOver()) this.#state = 'running';
    if (this.#pidPath !== null && pid !== null) {
      const record = { pid, ownerPid: ownPid, command: this.#command(), startedAt: isoTime(startedAtMs) };
      writeChildPid(this.#pidPath, record);
    }
    const attempt = this.#restarts + 1;
    this.#listeners.emit('started', { pid, argv: this.#argv(), attempt, restart: attempt > 1 });
  }

  #exitInfo(startedAtMs: number, { code = null, signal = null, failure }: Ending): ExitInfo {
    const now = Date.now();
    const words = failure && captureText(failure);
    return {
      code,
      signal,
      error: failure?.message ?? null,
      failure: typeof words === 'object' ? words : null,
      at: isoTime(now),
      ranMs: Math.max(0, now - startedAtMs),
      stderrTail: childLogTail(this.#spec.logPath),
    };
  }

  // ---- The end. ----

  stop(): Promise<StopResult> {
    this.#stopped ??= this.#stop();
    return this.#stopped;
  }

  async #stop(): Promise<StopResult> {
    const child = this.#live;
    if (this.#isOver() || !child) {
      this.#finish('stopped');
      return { graceful: this.#state !== 'failed', escalation: 'none', exit: this.#lastExit };
    }
    this.#state = 'stopping';
    const result = await this.#end(child);
    this.#finish('stopped');
    // This child will not die. Its output is closed here, or the reader would wait for the end of it for ever.
    if (result.exit === null) child.process.stdout?.destroy();
    return result;
  }

  /** Ends a child by ever harder means. Windows has only the last one. */
  async #end({ process, exit }: Child): Promise<StopResult> {
    const { sigintMs, sigtermMs, sigkillMs } = this.#stopTimeouts;
    if (this.#system.platform === 'win32') {
      process.kill();
      return { graceful: false, escalation: 'kill', exit: await within(sigkillMs, exit) };
    }
    process.kill('SIGINT');
    const interrupted = await within(sigintMs, exit);
    if (interrupted) return { graceful: interrupted.code === 0, escalation: 'sigint', exit: interrupted };
    process.kill('SIGTERM');
    const terminated = await within(sigtermMs, exit);
    if (terminated) return { graceful: false, escalation: 'sigterm', exit: terminated };
    process.kill('SIGKILL');
    return { graceful: false, escalation: 'sigkill', exit: await within(sigkillMs, exit) };
  }
}

function isoTime(ms: number): string {
  return new Date(ms).toISOString();
}

function unstartable(error: unknown): CaptureError {
  return captureFailure('spawn-failed', 'unstartable', { error: errorMessage(error) });
}

/** What the promise gives within the time, else null. */
async function within<T>(ms: number, promise: Promise<T>): Promise<T | null> {
  const { promise: late, resolve } = Promise.withResolvers<null>();
  const timer = setTimeout(resolve, ms, null);
  try {
    return await Promise.race([promise, late]);
  } finally {
    clearTimeout(timer);
  }
}
