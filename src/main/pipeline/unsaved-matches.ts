// Keeps live matches that the disk did not take, and what the lobby showed beside them, and tries again while the
// application runs.
import { setImmediate } from 'node:timers/promises';
import type { CodedMessage } from '@orvane/shared';
import type { StatusBoard } from './status.ts';

const RETRY_MS = 10_000;
/** More than anybody plays in a day. A match and its slice take about one MB. */
const MOST = 300;

export interface WaitingWrite {
  /** Nothing is left to try. */
  readonly isSettled: boolean;
  /** It is a match of which the disk has nothing: it ends with this process. */
  readonly isOnlyHere: boolean;
  /** Why it waits. */
  readonly reason: CodedMessage | null;
  /** Does what is missing, as far as the disk allows. */
  retry(): void;
  /** Saves what takes no more than a moment, and tells what becomes of the rest. */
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
      // Each match brings several sightings of the lobby, and they are worth less.
      const leastLoss = this.#waiting.values().find(({ isOnlyHere }) => !isOnlyHere);
      this.#giveUp(leastLoss ?? oldest!);
    }
    this.#status.publish();
  }

  onlyHere(): WaitingWrite[] {
    return [...this.#waiting].filter(({ isOnlyHere }) => isOnlyHere);
  }

  /** Tries each once; others have their turn in between, as a slow disk may take long. */
  async retry(): Promise<void> {
    for (const write of [...this.#waiting]) {
      this.#retry(write);
      await setImmediate();
    }
  }

  /** Tries each once, before anything else happens. */
  retrySync(): void {
    for (const write of [...this.#waiting]) this.#retry(write);
  }

  #retry(write: WaitingWrite): void {
    // Another round may have had it meanwhile.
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
