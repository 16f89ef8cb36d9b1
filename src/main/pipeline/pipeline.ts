// Turns capture bytes into stored matches: live from the network, or from files.

import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { oneAfterAnother } from '@orvane/base';
import type { SchemaSet } from '@orvane/capture';
import type { MatchLookups } from '@orvane/engine';
import type { CaptureStatus, DriftStatus, ImportResult, MatchesChange } from '@orvane/shared';
import { EVIDENCE_DIR } from '@orvane/store';
import { createCaptureFactory } from '../capture/factory.ts';
import { Listeners } from '../contracts/listeners.ts';
import type { Unsaved } from '../contracts/unsaved.ts';
import { JsonLinesLogger } from '../log/json-lines.ts';
import type { PipelineContext } from './context.ts';
import { DriftRecord } from './drift.ts';
import { EvidenceFolder } from './evidence-folder.ts';
import { importFile } from './import-file.ts';
import { LiveControl } from './live.ts';
import { MatchChanges, type Preparation } from './match-changes.ts';
import { StatusBoard } from './status.ts';
import type { ImportOptions, PipelineEvents, PipelineOptions } from './types.ts';
import { UnsavedMatches } from './unsaved-matches.ts';

const LOGS_DIR = 'logs';
const DEFAULT_CHUNK_BYTES = 65_536;
const DEFAULT_SILENCE_TIMER_MS = 5_000;
const DEFAULT_LIVE_CLOCK_TOLERANCE_MS = 300_000;

export class Pipeline {
  readonly logger: JsonLinesLogger;
  readonly schemas: SchemaSet;
  readonly lookups: MatchLookups;
  readonly #context: PipelineContext;
  readonly #live: LiveControl;
  readonly #importsEnd = new AbortController();
  readonly #importInTurn = oneAfterAnother();
  #closed: Promise<void> | null = null;

  constructor({
    schemas,
    lookups,
    store,
    session = {},
    cosmo = {},
    captureFactory = createCaptureFactory(),
    chunkBytes = DEFAULT_CHUNK_BYTES,
    silenceTimerMs = DEFAULT_SILENCE_TIMER_MS,
    liveClockToleranceMs = DEFAULT_LIVE_CLOCK_TOLERANCE_MS,
    now = Date.now,
    monotonicNow = () => performance.now(),
    ...options
  }: PipelineOptions) {
    const dataDir = resolve(options.dataDir);
    const logsDir = join(dataDir, LOGS_DIR);
    // Also makes the folders above: only the store's own data directory is sure to be there.
    for (const folder of [join(dataDir, EVIDENCE_DIR), logsDir])
      mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.logger = options.logger ?? new JsonLinesLogger({ dir: logsDir });
    this.schemas = schemas;
    this.lookups = lookups;

    const { log } = this.logger;
    const listeners = new Listeners<PipelineEvents>(log);
    const status = new StatusBoard(log, listeners, monotonicNow);
    this.#context = {
      log,
      store,
      schemas,
      lookups,
      session,
      cosmo,
      chunkBytes,
      importsEnd: this.#importsEnd.signal,
      liveClockToleranceMs,
      now,
      monotonicNow,
      listeners,
      status,
      drift: new DriftRecord(listeners, store, now),
      evidence: new EvidenceFolder(dataDir, store, log),
      unsaved: new UnsavedMatches(status),
      changes: new MatchChanges(listeners, log),
    };
    this.#live = new LiveControl(this.#context, { factory: captureFactory, logsDir, silenceTimerMs });
    log('info', 'pipeline.ready', { dataDir, schema: schemas.version });
  }

  status(): CaptureStatus {
    return this.#context.status.current();
  }

  /** Whether any capture, an imported one too, no longer fitted the protocol. */
  get isDrifting(): boolean {
    return this.#context.drift.isSeen;
  }

  driftState(): DriftStatus {
    return this.#context.drift.current();
  }

  /** Adds a listener and returns what removes it. */
  on<Event extends keyof PipelineEvents>(
    event: Event,
    listener: (payload: PipelineEvents[Event]) => void,
  ): () => void {
    return this.#context.listeners.on(event, listener);
  }

  /** Sets the work that must be done with changed matches before any listener hears of them. */
  beforeTelling(preparation: Preparation): void {
    this.#context.changes.beforeTelling(preparation);
  }

  /** Tells of matches that were changed without this pipeline. */
  announce(reason: MatchesChange['reason'], matchIds: readonly string[]): void {
    this.#context.changes.announce(reason, ...matchIds);
  }

  /** Imports a capture file once those asked for before are done. */
  async runFile(path: string, options: ImportOptions = {}): Promise<ImportResult> {
    this.#refuseWhenClosed();
    return this.#importInTurn(() => importFile(this.#context, path, options));
  }

  /** Starts capturing on the named adapter, or on the one that carries the game. A failure is told by the status. */
  async runLive(interfaceId: string | null = null): Promise<CaptureStatus> {
    this.#refuseWhenClosed();
    return this.#live.start(interfaceId);
  }

  /** Ends the live capture; what it holds is stored first. */
  stop(): Promise<CaptureStatus> {
    return this.#live.stop();
  }

  /** Stores what only the memory has before this process is ended from outside. */
  flushSync(): void {
    this.#live.flushSync();
    this.#context.unsaved.retrySync();
  }

  /**
   * Ends the live capture and tries once more to store matches that are only in memory. Returns how many are left, and
   * why.
   */
  async storeLast(): Promise<Unsaved | null> {
    await this.#live.stop();
    const { unsaved } = this.#context;
    if (unsaved.onlyHere().length > 0) await unsaved.retry();
    const left = unsaved.onlyHere();
    const [first] = left;
    // Whatever waits has been refused for a reason.
    return first ? { what: 'matches', count: left.length, reason: first.reason! } : null;
  }

  /** Ends the imports early, keeping what they have stored: when the application quits, nobody waits for them. */
  endImports(): void {
    this.#importsEnd.abort();
  }

  /** Refuses whatever is asked for from now on, ends the live capture and waits for the imports. */
  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  async #close(): Promise<void> {
    await this.#live.stop();
    // Settles once all imports have ended.
    await this.#importInTurn(() => undefined);
    const { changes, unsaved } = this.#context;
    await changes.stop();
    await unsaved.retry();
    unsaved.close();
    await changes.told;
    this.logger.log('info', 'pipeline.closed');
    this.logger.close();
  }

  #refuseWhenClosed(): void {
    if (this.#closed !== null) throw new Error('Pipeline is closed');
  }
}
