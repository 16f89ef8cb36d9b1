// Keeps one failed step from costing those that follow it.
import { atOnce } from '@orvane/base';

/** Takes every step, also after one that failed, and then fails as the first of those did. */
export function takeAll(steps: Iterable<() => void>): void {
  atOnce(takeEach(steps));
}

/** The same one step at a time. */
export function* takeEach(steps: Iterable<() => void>): Generator<void, void> {
  let failure: { error: unknown } | null = null;
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      failure ??= { error };
    }
    yield;
  }
  if (failure !== null) throw failure.error;
}
