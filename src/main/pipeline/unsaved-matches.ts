// Keeps live matches that the disk did not take, and what the lobby showed beside them, and tries again while the
// application runs.
import { setImmediate } from 'node:timers/promises';
import type { CodedMessage } from '@orvane/shared';
import type { StatusBoard } from './status.ts';

const RETRY_MS = 10_000;
/** More than anybody plays in a day. A match and its slice take about one MB. */
const MOST = 300;

export interface WaitingWrite {
  /** Whether there is nothing left to try. */
  readonly isSettled: boolean;
  /** Whether this is a match of which the disk has nothing: it would be lost with this process. */
  readonly isOnlyHere: boolean;
  /** Why it waits. */
  readonly reason: CodedMessage | null;
  /** Tries again to store what is missing. */
  retry(): void;
  /** Called when no more tries follow: saves what can be saved at once, and reports the rest. */
  giveUp(): void;
}

export class UnsavedMatches {
  readonly #status: StatusBoard;
  /** The oldest first. */
  readonly #waiting = new Set<WaitingWrite>();
  readonly #timer: NodeJS.Timeout;

  constructor(status: StatusBoard) {
    this.#status = status;
    status.matchesWaiting = () => this.onlyHere().length;
    this.#timer = setInterval(() => void this.retry(), RETRY_MS).unref();
  }

  add(write: WaitingWrite): void {
    this.#waiting.add(write);
    if (this.#waiting.size > MOST) {
      const [oldest] = this.#waiting;
      // The lobby's sightings go first: each match brings several, and they are worth less than a match.
      const leastLoss = this.#waiting.values().find(({ isOnlyHere }) => !isOnlyHere);
      this.#giveUp(leastLoss ?? oldest!);
    }
    this.#status.publish();
  }

  onlyHere(): WaitingWrite[] {
    return [...this.#waiting].filter(({ isOnlyHere }) => isOnlyHere);
  }

  /** Tries each write once. Other work has its turn in between, as a slow disk may take long. */
  async retry(): Promise<void> {
    for (const write of [...this.#waiting]) {
      this.#retry(write);
      await setImmediate();
    }
  }

  /** Tries each write once, without a pause. */
  retrySync(): void {
    for (const write of [...this.#waiting]) this.#retry(write);
  }

  #retry(write: WaitingWrite): void {
    // Another call may have stored it in the meantime.
    if (!this.#waiting.has(write)) return;
    write.retry();
    if (!write.isSettled) return;
    this.#waiting.delete(write);
    this.#status.publish();
  }

  #giveUp(write: WaitingWrite): void {
    this.#waiting.delete(write);
    write.giveUp();
  }

  /** Gives up what is left, as the store is about to close. */
  close(): void {
    clearInterval(this.#timer);
    for (const write of [...this.#waiting]) this.#giveUp(write);
  }
}
