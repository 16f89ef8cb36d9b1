// A smoke run: the application is opened without a window on the screen, to see whether its page comes up.

const READY_WITHIN_MS = 60_000;

export interface SmokeRun {
  /** Null when the page was ready in time and had nothing to complain of; else what went wrong. */
  readonly problem: Promise<string | null>;
  pageReady(): void;
  consoleError(message: string): void;
}

export function watchSmokeRun(readyWithinMs = READY_WITHIN_MS): SmokeRun {
  const { promise: problem, resolve } = Promise.withResolvers<string | null>();
  const timer = setTimeout(
    () => resolve(`the page was not ready within ${readyWithinMs / 1000} s`),
    readyWithinMs,
  );
  void problem.then(() => clearTimeout(timer));
  return {
    problem,
    pageReady: () => {
      console.log(`smoke: the page was ready ${Math.round(performance.now())} ms after the launch`);
      resolve(null);
    },
    consoleError: (message) => resolve(`the page reported an error: ${message}`),
  };
}
