// Starts and stops the live capture, and follows it from the capture program's first byte to the last match.
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '@orvane/base';
import { type CaptureStatus, type CodedMessage, coded } from '@orvane/shared';
import { connectedAdapters, shownName } from '../capture/adapters.ts';
import { captureCoded, describeExit } from '../capture/errors.ts';
import { findDefaultRouteInterface } from '../capture/select.ts';
import type { CaptureFactory, CaptureSupervisor, DumpcapInterface } from '../capture/types.ts';
import { checkPreflight, chooseInterface, failureOf, StartError, unlessStopped } from './before-capture.ts';
import type { PipelineContext } from './context.ts';
import { PipelineRun } from './run.ts';
import { zeroCounters } from './status.ts';

const DUMPCAP_LOG_FILE = 'dumpcap.log';
const LOGGED_TAIL = 300;
/** How often to look for the default route after an adapter has come or gone: it may follow some seconds later. */
const LOOKS_AFTER_CHANGE = 3;
const NOT_CAPTURING = { interfaceId: null, interfaceName: null, startedAt: null };

/** The one live capture, from the wish to start it until its last match is stored. */
interface LiveCapture {
  /** Aborted once the capture is to stop. */
  stop: AbortController;
  /** Settled when the start has ended, however it ended. */
  started: Promise<void>;
  /** This and the two below are null until the start has come so far. */
  run: PipelineRun | null;
  supervisor: CaptureSupervisor | null;
  loop: Promise<void> | null;
}

interface LiveOptions {
  factory: CaptureFactory;
  logsDir: string;
  silenceTimerMs: number | null;
}

export class LiveControl {
  readonly #context: PipelineContext;
  readonly #options: LiveOptions;
  #live: LiveCapture | null = null;

  constructor(context: PipelineContext, options: LiveOptions) {
    this.#context = context;
    this.#options = options;
  }

  /** Captures on the named adapter, or finds the one that carries the game. Never fails: the status tells. */
  async start(interfaceId: string | null): Promise<CaptureStatus> {
    const { log, status } = this.#context;
    if (this.#live !== null) return status.current();
    const { promise: started, resolve } = Promise.withResolvers<void>();
    const live: LiveCapture = {
      stop: new AbortController(),
      started,
      run: null,
      supervisor: null,
      loop: null,
    };
    this.#live = live;
    status.counters = zeroCounters;
    status.heardAtMs = null;
    status.forgetNotice();
    status.set('starting', { interfaceId, interfaceName: null, startedAt: null, lastError: null });
    try {
      await this.#begin(live, interfaceId);
    } catch (cause) {
      this.#live = null;
      const { state, words } =
        cause instanceof StartError ? cause : new StartError('failed', failureOf(cause));
      const { code, text: error } = words;
      log(state === 'idle' ? 'info' : 'error', 'capture.start-failed', { state, error, code });
      const lastError = state === 'idle' ? null : words;
      status.set(state, { ...NOT_CAPTURING, lastError });
    } finally {
      resolve();
    }
    return status.current();
  }

  async #begin(live: LiveCapture, wanted: string | null): Promise<void> {
    const { cosmo, log, now, status } = this.#context;
    const { factory, logsDir } = this.#options;
    const { signal } = live.stop;
    const connected = connectedAdapters();
    const dumpcapPath = await unlessStopped(checkPreflight(factory, log), signal);
    const adapter = await unlessStopped(chooseInterface(factory, log, dumpcapPath, wanted, signal), signal);

    const interfaceId = adapter.name;
    const logPath = join(logsDir, DUMPCAP_LOG_FILE);
    const supervisor = factory.createSupervisor({ dumpcapPath, interfaceId, logPath });
    const run = new PipelineRun(this.#context, 'live', `live:${interfaceId}`, cosmo.sink ?? null);
    const { record } = run;
    // Counted by the run, as a match can still be stored after the capture has ended.
    status.counters = () => ({ ...record.counters(), restarts: supervisor.status().restarts });
    live.supervisor = supervisor;
    live.run = run;
    this.#wire(supervisor, signal);
    await supervisor.start();
    const startedAt = new Date(now()).toISOString();
    const interfaceName = shownName(adapter);
    status.set('capturing', { interfaceId, interfaceName, startedAt, lastError: null });
    live.loop = this.#follow(run, supervisor);
    if (wanted === null) void this.#followGame(supervisor, signal, connected);
  }

  /** Decodes what the capture program writes until it ends or fails. Never fails itself. */
  async #follow(run: PipelineRun, supervisor: CaptureSupervisor): Promise<void> {
    const { status } = this.#context;
    const { silenceTimerMs } = this.#options;
    let failure: CodedMessage | null = null;
    const tick = () => {
      try {
        run.advanceClocks();
      } catch (error) {
        failure = failureOf(error);
        clearInterval(timer);
        void supervisor.stop();
      }
      status.refresh();
    };
    const timer = silenceTimerMs === null ? undefined : setInterval(tick, silenceTimerMs).unref();
    let generation = 0;
    try {
      for await (const chunk of supervisor.bytes()) {
        run.feed(chunk, supervisor.deliveringGeneration);
        if (supervisor.deliveringGeneration !== generation) {
          generation = supervisor.deliveringGeneration;
          this.#noteCapturing(supervisor);
        }
        if (run.fatal !== null) {
          failure = coded('pipeline.stream-undecodable', { detail: run.fatal });
          // Leaving the stream stops the supervisor.
          break;
        }
        status.refresh();
      }
    } catch (error) {
      failure ??= failureOf(error);
    }
    clearInterval(timer);
    try {
      run.finish();
    } catch (error) {
      failure ??= failureOf(error);
    }
    await this.#context.changes.told;
    this.#live?.stop.abort();
    this.#live = null;
    status.set(failure === null ? 'idle' : 'failed', { ...NOT_CAPTURING, lastError: failure });
  }

  /**
   * The default route can move to another adapter, as with a cable, a dock or a VPN. The capture follows if the game is
   * heard there, or if its own adapter is gone. Otherwise it stays: the game may not use the VPN. Never fails.
   */
  async #followGame(supervisor: CaptureSupervisor, signal: AbortSignal, connected: string): Promise<void> {
    const { log, status } = this.#context;
    const { factory, silenceTimerMs } = this.#options;
    const { dumpcapPath } = supervisor.status();
    const probe = factory.createProbe(dumpcapPath);
    let route: DumpcapInterface | null = null;
    let looks = 0;
    while (silenceTimerMs !== null) {
      await sleep(silenceTimerMs, undefined, { ref: false });
      if (signal.aborted) return;
      try {
        const connectedNow = connectedAdapters();
        if (connectedNow !== connected) looks = LOOKS_AFTER_CHANGE;
        connected = connectedNow;
        if (looks > 0) {
          looks -= 1;
          const adapters = await factory.listInterfaces(dumpcapPath);
          route = findDefaultRouteInterface(adapters, await factory.defaultRouteHint());
        }
        if (route === null || route.name === status.current().interfaceId) continue;
        const isHeard = await probe(route, signal);
        if (signal.aborted || !(isHeard || status.state === 'restarting')) continue;
        log('info', 'capture.moved', { to: route.name, isHeard });
        supervisor.moveTo(route.name);
        status.set(status.state, { interfaceId: route.name, interfaceName: shownName(route) });
      } catch (error) {
        // This adapter cannot be listened to. The next change of the network may bring another one.
        route = null;
        log('info', 'capture.no-other-adapter', { error: errorMessage(error) });
      }
    }
  }

  /**
   * A restarted child may fail like the one before. Only its first bytes, which it writes at once, show that it
   * captures.
   */
  #noteCapturing(supervisor: CaptureSupervisor): void {
    const { status } = this.#context;
    const isRunning = supervisor.status().state !== 'restarting';
    if (status.state === 'restarting' && isRunning) status.set('capturing', { lastError: null });
  }

  async stop(): Promise<CaptureStatus> {
    const { log, status } = this.#context;
    const live = this.#live;
    if (live === null) return status.current();
    live.stop.abort();
    await live.started;
    // A start that failed has left nothing to stop.
    if (this.#live !== live || live.supervisor === null) return status.current();
    status.set('stopping', { lastError: null });
    const { graceful, escalation, exit } = await live.supervisor.stop();
    log('info', 'capture.stopped', { graceful, escalation, exit: exit && describeExit(exit) });
    await live.loop;
    return status.current();
  }

  /**
   * Stores what the live capture holds before it returns: at the end of the user's session, Windows ends the
   * application as soon as its window has agreed.
   */
  flushSync(): void {
    const live = this.#live;
    if (live === null || live.run === null) return;
    live.stop.abort();
    live.run.finish();
    const { record } = live.run;
    const { source } = record;
    const { matchesImported } = record.counters();
    this.#context.log('info', 'pipeline.flushed', { source, matchesImported });
  }

  #wire(supervisor: CaptureSupervisor, signal: AbortSignal): void {
    const { log, status } = this.#context;
    supervisor.on('leftover', ({ pid, ended, error, command }) =>
      log('warn', 'capture.leftover', { at: 'start', pid, ended, error, command }),
    );
    supervisor.on('started', ({ pid, attempt, restart }) => {
      log('info', 'capture.child-started', { pid, attempt, restart });
    });
    supervisor.on('exited', ({ exit, expected, willRestart }) => {
      const tail = exit.stderrTail.split('\n').filter((line) => line.trim() !== '');
      const stderrTail = tail.slice(-2).join(' | ').slice(0, LOGGED_TAIL);
      const { ranMs } = exit;
      const fields = { exit: describeExit(exit), ranMs, expected, willRestart, stderrTail };
      log(expected ? 'info' : 'warn', 'capture.child-exited', fields);
    });
    supervisor.on('restarting', ({ attempt, delayMs, consecutiveFailures, exit }) => {
      log('warn', 'capture.restarting', { attempt, delayMs, consecutiveFailures });
      // At the end of a Windows session, the system ends the capture program too: that is no trouble to tell of.
      if (signal.aborted) return;
      const s = Math.round(delayMs / 1000);
      const lastError =
        exit.failure === null
          ? coded('pipeline.restarting', { exit: describeExit(exit), s })
          : coded('pipeline.restarting-unstartable', { failure: captureCoded(exit.failure), s });
      status.set('restarting', { lastError });
    });
    supervisor.on('failed', ({ consecutiveFailures, message }) =>
      log('error', 'capture.gave-up', { consecutiveFailures, message }),
    );
  }
}
