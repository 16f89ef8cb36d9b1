// Keeps one failed step from costing those that follow it.

/** Takes every step, also after one that failed, and then fails as the first of those did. */
export function takeAll(steps: Iterable<() => void>): void {
  let failure: { error: unknown } | null = null;
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      failure ??= { error };
    }
  }
  if (failure !== null) throw failure.error;
}
