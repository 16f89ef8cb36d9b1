// Keeps the capture program running on one adapter: restarts it, gives up on it, and stops it.

import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessage } from '@orvane/base';
import { Listeners } from '../contracts/listeners.ts';
import { boundChildLog, childLogTail, openChildLog } from './child-log.ts';
import { CAPTURE_FILTER, dumpcapArgv } from './dumpcap.ts';
import { CaptureError, captureFailure, captureText, describeExit } from './errors.ts';
import { JoinedOutput } from './joined-output.ts';
import {
  clearChildPid,
  DUMPCAP_PID_FILE,
  defaultLeftoverEnv,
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
  /** A child that ran this long opens a new row. */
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
const LOG_CHECK_MS = 1_000;
const DEFAULT_STOP_TIMEOUTS: StopTimeouts = { sigintMs: 5_000, sigtermMs: 5_000, sigkillMs: 5_000 };

export interface SupervisorOptions extends SupervisorSpec {
  captureFilter?: string;
  restart?: Partial<RestartPolicy>;
  stopTimeouts?: Partial<StopTimeouts>;
  /** Where the running child is recorded: beside the log unless named, nowhere when null. */
  pidPath?: string | null;
  startProcess?: ProcessStarter;
  system?: Partial<LeftoverEnv>;
}

interface ChildRun {
  generation: number;
  child: ChildProcess;
  startedAtMs: number;
  /** Settles when the exit is handled. */
  exit: Promise<ExitInfo>;
  noteExit: (exit: ExitInfo) => void;
}

export class DumpcapSupervisor implements CaptureSupervisor {
  readonly #spec: SupervisorSpec;
  readonly #argv: string[];
  readonly #restart: RestartPolicy;
  readonly #stopTimeouts: StopTimeouts;
  readonly #pidPath: string | null;
  readonly #system: LeftoverEnv;
  readonly #startProcess: ProcessStarter;
  /** The pipeline, which listens, has the log. */
  readonly #listeners = new Listeners<SupervisorEvents>(() => {});

  #state: SupervisorState = 'idle';
  #live: ChildRun | null = null;
  #generation = 0;
  #failure: CaptureError | null = null;
  #stopped: Promise<StopResult> | null = null;
  #restarts = 0;
  #consecutiveFailures = 0;
  #lastExit: ExitInfo | null = null;
  #pendingRestart: { timer: NodeJS.Timeout; at: number } | null = null;
  #logCheck: NodeJS.Timeout | undefined;

  /** Leaving the stream ends the capture. */
  readonly #output = new JoinedOutput(() => {
    if (!this.#isOver()) void this.stop();
  });

  constructor(options: SupervisorOptions) {
    const { dumpcapPath, interfaceId, logPath, captureFilter = CAPTURE_FILTER } = options;
    this.#spec = { dumpcapPath, interfaceId, logPath };
    this.#argv = dumpcapArgv(interfaceId, captureFilter);
    this.#restart = { ...DEFAULT_RESTART_POLICY, ...options.restart };
    this.#stopTimeouts = { ...DEFAULT_STOP_TIMEOUTS, ...options.stopTimeouts };
    this.#system = { ...defaultLeftoverEnv(), ...options.system };
    const pidPath =
      options.pidPath === undefined ? join(dirname(logPath), DUMPCAP_PID_FILE) : options.pidPath;
    this.#pidPath = this.#system.platform === 'win32' ? null : pidPath;
    this.#startProcess = options.startProcess ?? spawn;
  }

  get deliveringGeneration(): number {
    return this.#output.generation;
  }

  async start(): Promise<void> {
    if (this.#state !== 'idle') {
      throw new CaptureError('already-started', `Capture supervisor already ${this.#state}.`);
    }
    this.#state = 'starting';
    this.#logCheck = setInterval(boundChildLog, LOG_CHECK_MS, this.#spec.logPath).unref();
    if (this.#pidPath !== null) {
      const leftover = await endLeftoverDumpcap(this.#pidPath, this.#system);
      if (leftover) this.#listeners.emit('leftover', leftover);
      if (this.#isOver()) return;
    }
    try {
      await this.#spawn(false);
    } catch (error) {
      this.#failure = asCaptureError(error);
      this.#finish('failed');
      throw this.#failure;
    }
  }

  stop(): Promise<StopResult> {
    this.#stopped ??= this.#stop();
    return this.#stopped;
  }

  status(): SupervisorStatus {
    const live = this.#live;
    return {
      state: this.#state,
      pid: live?.child.pid ?? null,
      ...this.#spec,
      argv: [...this.#argv],
      startedAt: live && isoTime(live.startedAtMs),
      bytes: this.#output.bytes,
      chunks: this.#output.chunks,
      restarts: this.#restarts,
      consecutiveFailures: this.#consecutiveFailures,
      lastExit: this.#lastExit,
      nextRestartInMs: this.#pendingRestart && Math.max(0, this.#pendingRestart.at - Date.now()),
      error: this.#failure?.message ?? null,
    };
  }

  on<Event extends keyof SupervisorEvents>(event: Event, listener: SupervisorListener<Event>): () => void {
    return this.#listeners.on(event, listener);
  }

  bytes(): AsyncIterable<Uint8Array> {
    return this.#output.read();
  }

  #isOver(): boolean {
    return this.#state === 'stopped' || this.#state === 'failed';
  }

  #finish(state: 'stopped' | 'failed'): void {
    if (this.#isOver()) return;
    this.#state = state;
    this.#cancelRestart();
    clearInterval(this.#logCheck);
    this.#output.end(this.#failure);
  }

  /** Starts a child. Resolves once it runs, and fails when it cannot. */
  async #spawn(restart: boolean): Promise<void> {
    const startedAtMs = Date.now();
    const child = this.#launch(restart, startedAtMs);
    this.#output.hold(child);
    const { promise: exit, resolve: noteExit } = Promise.withResolvers<ExitInfo>();
    this.#generation += 1;
    const run: ChildRun = { generation: this.#generation, child, startedAtMs, exit, noteExit };
    this.#live = run;

    const { promise: confirmed, resolve, reject } = Promise.withResolvers<void>();
    let running = false;
    child.once('spawn', () => {
      running = true;
      this.#started(run, restart);
      resolve();
    });
    child.on('error', (error) => {
      // Of a running child it only says that a signal could not be sent.
      if (running) return;
      const failure = unstartable(error);
      this.#leave(run, null, null, failure);
      reject(failure);
    });
    child.once('exit', (code, signal) => {
      const exit = this.#leave(run, code, signal, null);
      if (exit) this.#afterExit(exit);
    });
    return confirmed;
  }

  #launch(restart: boolean, startedAtMs: number): ChildProcess {
    const { dumpcapPath, logPath } = this.#spec;
    const what = `orvane capture ${restart ? 'restart' : 'start'}`;
    let log: number | 'ignore' = 'ignore';
    try {
      log = openChildLog(logPath, `${isoTime(startedAtMs)} ${what}: ${this.#command()}`);
    } catch (error) {
      // A full disk, or a data directory that is away, must not cost the matches that are played meanwhile.
      if (!restart) throw error;
    }
    try {
      return this.#startProcess(dumpcapPath, this.#argv, {
        stdio: ['ignore', 'pipe', log],
        windowsHide: true,
      });
    } catch (error) {
      throw unstartable(error);
    } finally {
      if (log !== 'ignore') closeSync(log);
    }
  }

  /** As the log and the process list show it. */
  #command(): string {
    return [this.#spec.dumpcapPath, ...this.#argv].join(' ');
  }

  #started(run: ChildRun, restart: boolean): void {
    const pid = run.child.pid ?? null;
    if (this.#state !== 'stopping' && !this.#isOver()) this.#state = 'running';
    if (this.#pidPath !== null && pid !== null) {
      const startedAt = isoTime(run.startedAtMs);
      writeChildPid(this.#pidPath, { pid, ownerPid: process.pid, command: this.#command(), startedAt });
    }
    this.#output.add(run.child, run.generation);
    this.#listeners.emit('started', { pid, argv: [...this.#argv], attempt: this.#restarts + 1, restart });
  }

  /** Takes leave of a child that ended or never ran; null when that was done before. */
  #leave(
    run: ChildRun,
    code: number | null,
    signal: string | null,
    failure: CaptureError | null,
  ): ExitInfo | null {
    if (this.#live !== run) return null;
    this.#live = null;
    const { pid } = run.child;
    if (this.#pidPath !== null && pid !== undefined) clearChildPid(this.#pidPath, pid);
    const exit = this.#exitInfo(run.startedAtMs, code, signal, failure);
    run.noteExit(exit);
    return exit;
  }

  #exitInfo(
    startedAtMs: number,
    code: number | null,
    signal: string | null,
    failure: CaptureError | null,
  ): ExitInfo {
    const now = Date.now();
    const words = failure && captureText(failure);
    return {
      code,
      signal,
      error: failure?.message ?? null,
      failure: typeof words === 'string' ? null : words,
      at: isoTime(now),
      ranMs: Math.max(0, now - startedAtMs),
      stderrTail: childLogTail(this.#spec.logPath),
    };
  }

  /** Restarts after an exit that nobody asked for, or gives up. */
  #afterExit(exit: ExitInfo): void {
    this.#lastExit = exit;
    if (this.#state === 'stopping' || this.#isOver()) {
      this.#listeners.emit('exited', { exit, expected: true, willRestart: false });
      return;
    }
    const { initialDelayMs, maxDelayMs, giveUpAfter, healthyRunMs } = this.#restart;
    this.#consecutiveFailures = exit.ranMs >= healthyRunMs ? 1 : this.#consecutiveFailures + 1;
    const consecutiveFailures = this.#consecutiveFailures;
    if (consecutiveFailures >= giveUpAfter) {
      this.#giveUp(exit);
      return;
    }
    this.#listeners.emit('exited', { exit, expected: false, willRestart: true });
    // A listener may have stopped the capture.
    if (this.#isOver()) return;
    const delayMs = Math.min(maxDelayMs, initialDelayMs * 2 ** (consecutiveFailures - 1));
    const timer = setTimeout(() => this.#respawn(), delayMs);
    this.#pendingRestart = { timer, at: Date.now() + delayMs };
    this.#state = 'restarting';
    this.#listeners.emit('restarting', { attempt: this.#restarts + 1, delayMs, consecutiveFailures, exit });
  }

  /** A restart that fails counts as an exit. */
  #respawn(): void {
    this.#pendingRestart = null;
    this.#restarts += 1;
    const startedAtMs = Date.now();
    this.#spawn(true).catch((error) =>
      this.#afterExit(this.#exitInfo(startedAtMs, null, null, asCaptureError(error))),
    );
  }

  #cancelRestart(): void {
    clearTimeout(this.#pendingRestart?.timer);
    this.#pendingRestart = null;
  }

  #giveUp(exit: ExitInfo): void {
    const n = this.#consecutiveFailures;
    const log = this.#spec.logPath;
    const failure = exit.failure
      ? captureFailure('gave-up', 'gave-up-unstartable', { n, failure: exit.failure, log })
      : captureFailure('gave-up', 'gave-up', { n, exit: describeExit(exit), log });
    this.#failure = failure;
    this.#finish('failed');
    this.#listeners.emit('exited', { exit, expected: false, willRestart: false });
    this.#listeners.emit('failed', { message: failure.message, consecutiveFailures: n, exit });
  }

  async #stop(): Promise<StopResult> {
    const run = this.#live;
    if (this.#isOver() || !run) {
      this.#finish('stopped');
      return { graceful: this.#state !== 'failed', escalation: 'none', exit: this.#lastExit };
    }
    this.#state = 'stopping';
    const result = await this.#end(run);
    this.#finish('stopped');
    // The consumer would wait for ever for the end of what a child that will not die may still write.
    if (result.exit === null) run.child.stdout?.destroy();
    return result;
  }

  /** Ends a child by ever harder means. */
  async #end({ child, exit }: ChildRun): Promise<StopResult> {
    const { sigintMs, sigtermMs, sigkillMs } = this.#stopTimeouts;
    if (this.#system.platform === 'win32') {
      child.kill();
      return { graceful: false, escalation: 'kill', exit: await within(sigkillMs, exit) };
    }
    child.kill('SIGINT');
    const interrupted = await within(sigintMs, exit);
    if (interrupted) return { graceful: interrupted.code === 0, escalation: 'sigint', exit: interrupted };
    child.kill('SIGTERM');
    const terminated = await within(sigtermMs, exit);
    if (terminated) return { graceful: false, escalation: 'sigterm', exit: terminated };
    child.kill('SIGKILL');
    return { graceful: false, escalation: 'sigkill', exit: await within(sigkillMs, exit) };
  }
}

function isoTime(ms: number): string {
  return new Date(ms).toISOString();
}

function unstartable(error: unknown): CaptureError {
  return captureFailure('spawn-failed', 'unstartable', { error: errorMessage(error) });
}

function asCaptureError(error: unknown): CaptureError {
  return error instanceof CaptureError ? error : new CaptureError('spawn-failed', errorMessage(error));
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
