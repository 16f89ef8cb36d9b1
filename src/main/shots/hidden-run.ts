// A launch without a window on the screen, which ends by itself: to see whether the page comes up, or to picture it.
import { errorMessage } from '@orvane/base';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import type { AnswerRequest, PageDriver } from '../shell/shell.ts';
import { type Asking, watchRequests } from './awaited-answers.ts';

const READY_WITHIN_MS = 60_000;

export interface HiddenRun {
  /** Null when all went well; else what went wrong. */
  readonly problem: Promise<string | null>;
  /** Answers as before, and lets the run know what the page waits for. */
  watch(answer: AnswerRequest): AnswerRequest;
  /** The page shows its first list. */
  pageReady(page: PageDriver): void;
  consoleError(message: string): void;
}

export function startHiddenRun(launch: LaunchOptions): HiddenRun {
  const { promise: problem, resolve } = Promise.withResolvers<string | null>();
  const late = `the page was not ready within ${READY_WITHIN_MS / 1000} s`;
  const timer = setTimeout(() => resolve(late), READY_WITHIN_MS).unref();
  const asking: Asking = { asked: 0, waiting: 0 };
  return {
    problem,
    watch: (answer) => watchRequests(answer, asking),
    pageReady(page) {
      clearTimeout(timer); // Taking pictures may last longer.
      const { screenshotDir: folder } = launch;
      if (folder === null) {
        console.log(`smoke: the page was ready ${Math.round(performance.now())} ms after the launch`);
        resolve(null);
        return;
      }
      import('./walk.ts')
        .then(({ takePictures }) => takePictures({ page, folder, launch, asking }))
        .then(resolve, (error) => resolve(errorMessage(error)));
    },
    consoleError: (message) => resolve(`the page reported an error: ${message}`),
  };
}
