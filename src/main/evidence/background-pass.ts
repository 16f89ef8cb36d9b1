// Takes a pass through stored data one step at a time in the background, with a pause after each.
import { errorMessage } from '@orvane/base';
import { StepTimer } from './step-timer.ts';

interface BackgroundPassOptions {
  pauseMs: number;
  /** Hears why the pass ended early. */
  failed: (error: string) => void;
}

export class BackgroundPass {
  readonly #begin: () => Iterator<void>;
  readonly #options: BackgroundPassOptions;
  readonly #timer = new StepTimer(() => this.#tick());
  #pass: Iterator<void> | null = null;

  constructor(begin: () => Iterator<void>, options: BackgroundPassOptions) {
    this.#begin = begin;
    this.#options = options;
  }

  /** Runs the pass once, however often it is called. */
  start(): void {
    if (this.#pass === null && !this.#timer.pending) this.#timer.next(0);
  }

  /** For good. */
  stop(): void {
    this.#timer.stop();
  }

  #tick(): void {
    try {
      this.#pass ??= this.#begin();
      if (!this.#pass.next().done) this.#timer.next(this.#options.pauseMs);
    } catch (error) {
      this.#options.failed(errorMessage(error));
    }
  }
}
