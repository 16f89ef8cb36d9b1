// Keeps live matches that the disk did not take, and tries again while the application runs.
import { errorMessage } from '@orvane/capture';
import { inSteps } from '@orvane/store';
import type { Log } from '../log/json-lines.ts';
import type { StatusBoard } from './status.ts';

const RETRY_MS = 10_000;
/** How long tries may fail before the rest is left for later: a locked database takes a second to refuse a match. */
const PATIENCE_MS = 500;
const MAX_MATCHES = 20;
/** Enough for any one match. */
const MAX_BYTES = 128 * 1024 * 1024;

export interface UnsavedMatch {
  matchId: string | null;
  /** What its evidence slice takes of the memory. */
  bytes: number;
  /** Takes the match's whole way again, which can end with it being added anew. Throws when it cannot even begin. */
  retry(): void;
  /** Tells what becomes of the match without another try; null when that has been told. */
  lose: (() => void) | null;
}

export class UnsavedMatches {
  readonly #log: Log;
  readonly #status: StatusBoard;
  /** The oldest first. */
  readonly #matches = new Set<UnsavedMatch>();
  readonly #timer: NodeJS.Timeout;

  constructor(log: Log, status: StatusBoard) {
    this.#log = log;
    this.#status = status;
    status.matchesWaiting = () => [...this.#matches].filter(({ lose }) => lose !== null).length;
    this.#timer = setInterval(() => void inSteps(this.retry()), RETRY_MS).unref();
  }

  add(match: UnsavedMatch): void {
    this.#matches.add(match);
    for (const oldest of this.#matches) {
      const bytes = [...this.#matches].reduce((sum, kept) => sum + kept.bytes, 0);
      if (this.#matches.size <= MAX_MATCHES && bytes <= MAX_BYTES) break;
      this.#giveUp(oldest);
    }
    this.#status.publish();
  }

  #giveUp(match: UnsavedMatch): void {
    this.#matches.delete(match);
    match.lose?.();
  }

  /** Tries each match once, a match a step. They keep their order. */
  *retry(): Generator<void, void> {
    if (this.#matches.size === 0) return;
    const start = performance.now();
    let isPatient = true;
    for (const match of [...this.#matches]) {
      // Another round can have had it, or all was given up.
      if (!this.#matches.delete(match)) continue;
      if (!isPatient) {
        this.#matches.add(match);
        continue;
      }
      try {
        match.retry();
      } catch (error) {
        this.#matches.add(match);
        this.#log('warn', 'match.retry-failed', { matchId: match.matchId, error: errorMessage(error) });
        isPatient = performance.now() - start <= PATIENCE_MS;
      }
      if (isPatient) yield;
    }
    this.#status.publish();
  }

  /** Gives up what is left, as the store is about to close. */
  close(): void {
    clearInterval(this.#timer);
    for (const match of this.#matches) this.#giveUp(match);
  }
}
