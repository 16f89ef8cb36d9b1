// The capture status as the player sees it: the state of the live capture, its counters and its last trouble.
import {
  type CaptureCounters,
  type CaptureState,
  type CaptureStatus,
  type CodedMessage,
  sameCoded,
} from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import type { PipelineListeners } from './types.ts';

const STATUS_THROTTLE_MS = 500;

/** The part of the status that is set. Its error is the capture's own. The rest changes by itself. */
type SetStatus = Omit<CaptureStatus, 'heardAt' | 'counters'>;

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
  /** How many matches, of any run, are only in memory. */
  matchesWaiting: () => number = () => 0;
  readonly #log: Log;
  readonly #listeners: PipelineListeners;
  readonly #monotonicNow: () => number;
  #capture: SetStatus = {
    state: 'idle',
    interfaceId: null,
    interfaceName: null,
    startedAt: null,
    lastError: null,
  };
  /** The trouble with the last match that could not be stored, until a later match is stored. */
  #ingestNotice: CodedMessage | null = null;
  #publishedAt = Number.NEGATIVE_INFINITY;

  constructor(log: Log, listeners: PipelineListeners, monotonicNow: () => number) {
    this.#log = log;
    this.#listeners = listeners;
    this.#monotonicNow = monotonicNow;
  }

  get state(): CaptureState {
    return this.#capture.state;
  }

  get #lastError(): CodedMessage | null {
    return this.#capture.lastError ?? this.#ingestNotice;
  }

  current(): CaptureStatus {
    return {
      ...this.#capture,
      lastError: this.#lastError,
      heardAt: this.heardAtMs === null ? null : new Date(this.heardAtMs).toISOString(),
      counters: { ...this.counters(), matchesWaiting: this.matchesWaiting() },
    };
  }

  /** Fields that are left out stay as they are. */
  set(state: CaptureState, changes: Partial<Omit<SetStatus, 'state'>> = {}): void {
    const from = this.#capture.state;
    this.#capture = { ...this.#capture, ...changes, state };
    if (from !== state) {
      const fields = { iface: this.#capture.interfaceId, error: this.#lastError?.text ?? null };
      this.#log('info', 'capture.state', { from, to: state, ...fields });
    }
    this.publish();
  }

  /** Tells the listeners the status, unless they heard one a moment ago. */
  refresh(): void {
    if (this.#monotonicNow() - this.#publishedAt >= STATUS_THROTTLE_MS) this.publish();
  }

  /** Shows that a match could not be stored, or that a later one was, unless the capture itself has an error. */
  noticeIngest(notice: CodedMessage | null): void {
    const before = this.#lastError;
    this.#ingestNotice = notice;
    if (!sameNotice(before, this.#lastError)) this.publish();
  }

  /** A new live run starts without a notice, unless matches of an earlier run still wait. */
  forgetNotice(): void {
    if (this.matchesWaiting() === 0) this.#ingestNotice = null;
  }

  publish(): void {
    this.#publishedAt = this.#monotonicNow();
    this.#listeners.emit('status', this.current());
  }
}

/** Compares by what is said: each try to store a match makes a new message of the same trouble. */
function sameNotice(a: CodedMessage | null, b: CodedMessage | null): boolean {
  return a === null || b === null ? a === b : sameCoded(a, b);
}
