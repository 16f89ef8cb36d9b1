// The capture status as the player sees it: the state of the live capture, its counters and its last trouble.
import { type CaptureCounters, type CaptureStatus, type CodedMessage, sameCoded } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import type { PipelineListeners } from './types.ts';

const STATUS_THROTTLE_MS = 500;

/** A field that is absent stays as it is. */
type StatusPatch = Partial<Pick<CaptureStatus, 'interfaceId' | 'interfaceName' | 'startedAt' | 'lastError'>>;

export function zeroCounters(): CaptureCounters {
  return {
    bytes: 0,
    packets: 0,
    frames: 0,
    matchesOpen: 0,
    matchesImported: 0,
    restarts: 0,
    matchesNotStored: 0,
    matchesNotKept: 0,
    matchesWaiting: 0,
    matchesUnidentified: 0,
  };
}

export class StatusBoard {
  /** The counters of the live run, or of the last one. */
  counters: () => CaptureCounters = zeroCounters;
  /** When the live run last had a packet. */
  heardAtMs: number | null = null;
  /** Matches of any run that only the memory has. */
  matchesWaiting: () => number = () => 0;
  readonly #log: Log;
  readonly #listeners: PipelineListeners;
  readonly #monotonicNow: () => number;
  #state: CaptureStatus['state'] = 'idle';
  #interfaceId: string | null = null;
  #interfaceName: string | null = null;
  #startedAt: string | null = null;
  #lastError: CodedMessage | null = null;
  #ingestNotice: CodedMessage | null = null;
  #publishedAt = Number.NEGATIVE_INFINITY;

  constructor(log: Log, listeners: PipelineListeners, monotonicNow: () => number) {
    this.#log = log;
    this.#listeners = listeners;
    this.#monotonicNow = monotonicNow;
  }

  get state(): CaptureStatus['state'] {
    return this.#state;
  }

  /** The last match of the live run that could not be stored, until a later one is. */
  get ingestNotice(): CodedMessage | null {
    return this.#ingestNotice;
  }

  current(): CaptureStatus {
    return {
      state: this.#state,
      interfaceId: this.#interfaceId,
      interfaceName: this.#interfaceName,
      startedAt: this.#startedAt,
      heardAt: this.heardAtMs === null ? null : new Date(this.heardAtMs).toISOString(),
      counters: { ...this.counters(), matchesWaiting: this.matchesWaiting() },
      lastError: this.#lastError,
    };
  }

  set(state: CaptureStatus['state'], patch: StatusPatch = {}): void {
    const from = this.#state;
    this.#state = state;
    if (patch.interfaceId !== undefined) {
      this.#interfaceId = patch.interfaceId;
      this.#interfaceName = patch.interfaceName ?? null;
    }
    if (patch.startedAt !== undefined) this.#startedAt = patch.startedAt;
    if (patch.lastError !== undefined) this.#lastError = patch.lastError;
    if (from !== state) {
      const error = this.#lastError?.text ?? null;
      this.#log('info', 'capture.state', { from, to: state, iface: this.#interfaceId, error });
    }
    this.publish();
  }

  /** Tells the listeners the status, unless they heard it a moment ago: then this one is left out. */
  refresh(): void {
    if (this.#monotonicNow() - this.#publishedAt >= STATUS_THROTTLE_MS) this.publish();
  }

  /** Shows that a match could not be stored, or no longer does. Trouble with the capture itself stays in front. */
  noticeIngest(notice: CodedMessage | null): void {
    const captureError = this.#lastError !== null && !sameNotice(this.#lastError, this.#ingestNotice);
    this.#ingestNotice = notice;
    if (!captureError && !sameNotice(notice, this.#lastError)) this.set(this.#state, { lastError: notice });
  }

  /** A new live run has nothing to tell yet, unless matches of an earlier one still wait. */
  forgetNotice(): void {
    if (this.matchesWaiting() === 0) this.#ingestNotice = null;
  }

  publish(): void {
    this.#publishedAt = this.#monotonicNow();
    this.#listeners.emit('status', this.current());
  }
}

function sameNotice(a: CodedMessage | null, b: CodedMessage | null): boolean {
  return a === null || b === null ? a === b : sameCoded(a, b);
}
