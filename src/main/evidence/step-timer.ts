// Lets background work go on one short step at a time, for as long as the application runs anyway and nobody waits.
import { isAnswering } from '@orvane/base';

/** How long an answer in the making holds up the next step at least. */
const GIVE_WAY_MS = 20;

/** Timers that are due together run without a turn for others in between; so no step follows another more closely. */
const APART_MS = 1;
let lastStepAt = Number.NEGATIVE_INFINITY;

export class StepTimer {
  readonly #step: () => void;
  #timer: NodeJS.Timeout | null = null;
  #stopped = false;

  constructor(step: () => void) {
    this.#step = step;
  }

  /** Whether a step is due. */
  get pending(): boolean {
    return this.#timer !== null;
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  /** Takes the next step after so many milliseconds, unless stopped. */
  next(ms: number): void {
    if (this.#stopped) return;
    this.#timer = setTimeout(() => {
      this.#timer = null;
      if (isAnswering()) this.next(GIVE_WAY_MS);
      else if (Math.abs(performance.now() - lastStepAt) < APART_MS) this.next(APART_MS);
      else this.#takeStep();
    }, ms).unref();
  }

  #takeStep(): void {
    try {
      this.#step();
    } finally {
      lastStepAt = performance.now();
    }
  }

  /** For good. */
  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#timer ?? undefined);
    this.#timer = null;
  }
}
