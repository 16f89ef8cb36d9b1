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

/** The part of the status that is set. The rest changes by itself. */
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
  #shown: SetStatus = {
    state: 'idle',
    interfaceId: null,
    interfaceName: null,
    startedAt: null,
    lastError: null,
  };
  #ingestNotice: CodedMessage | null = null;
  #publishedAt = Number.NEGATIVE_INFINITY;

  constructor(log: Log, listeners: PipelineListeners, monotonicNow: () => number) {
    this.#log = log;
    this.#listeners = listeners;
    this.#monotonicNow = monotonicNow;
  }

  get state(): CaptureState {
    return this.#shown.state;
  }

  /** The trouble with the last match that could not be stored, until a later match is stored. */
  get ingestNotice(): CodedMessage | null {
    return this.#ingestNotice;
  }

  current(): CaptureStatus {
    return {
      ...this.#shown,
      heardAt: this.heardAtMs === null ? null : new Date(this.heardAtMs).toISOString(),
      counters: { ...this.counters(), matchesWaiting: this.matchesWaiting() },
    };
  }

  /** Fields that are left out stay as they are. */
  set(state: CaptureState, changes: Partial<Omit<SetStatus, 'state'>> = {}): void {
    const from = this.#shown.state;
    this.#shown = { ...this.#shown, ...changes, state };
    if (from !== state) {
      const { interfaceId: iface, lastError } = this.#shown;
      this.#log('info', 'capture.state', { from, to: state, iface, error: lastError?.text ?? null });
    }
    this.publish();
  }

  /** Tells the listeners the status, unless they heard one a moment ago. */
  refresh(): void {
    if (this.#monotonicNow() - this.#publishedAt >= STATUS_THROTTLE_MS) this.publish();
  }

  /** Shows that a match could not be stored, or that a later one was. An error of the capture itself stays. */
  noticeIngest(notice: CodedMessage | null): void {
    const { state, lastError } = this.#shown;
    const hasRoom = lastError === null || sameNotice(lastError, this.#ingestNotice);
    this.#ingestNotice = notice;
    if (hasRoom && !sameNotice(notice, lastError)) this.set(state, { lastError: notice });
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
