// Work that nobody waits for: one short step at a time, for as long as the application runs anyway.
import { isAnswering } from './in-steps.ts';

/** Work that may tell after a step how many milliseconds it wants to rest, instead of the usual pause. */
export type RestingWork = Generator<number | undefined, void>;
export type BackgroundWork = RestingWork | Generator<void, void>;

interface BackgroundOptions {
  /** Between two steps. */
  pauseMs?: number;
  /** Hears why the work ended early. */
  failed: (error: unknown) => void;
}

/** How long an answer in the making holds up the next step at least. */
const GIVE_WAY_MS = 20;

/** Timers that are due together run without a turn for others in between; so no step follows another more closely. */
const APART_MS = 1;
let lastStepAt = Number.NEGATIVE_INFINITY;

/** Gives what ends the work before its next step. */
export function inBackground(work: BackgroundWork, { pauseMs = 0, failed }: BackgroundOptions): () => void {
  let timer: NodeJS.Timeout;
  const rest = (ms: number) => {
    timer = setTimeout(() => {
      if (isAnswering()) rest(GIVE_WAY_MS);
      else if (Math.abs(performance.now() - lastStepAt) < APART_MS) rest(APART_MS);
      else takeStep();
    }, ms).unref();
  };
  const takeStep = () => {
    try {
      const step = work.next();
      if (!step.done) rest(step.value ?? pauseMs);
    } catch (error) {
      failed(error);
    } finally {
      lastStepAt = performance.now();
    }
  };
  rest(0);
  return () => {
    clearTimeout(timer);
    work.return();
  };
}

/** How often a failed attempt is made again. */
const RETRIES = 5;

/** Makes an attempt again when it fails, after a wait that is twice as long each time. Throws the last failure. */
export function* retrying<Answer>(
  attempt: () => Answer,
  retryMs: number,
  failed: (error: unknown, attempt: number) => void,
): Generator<number, Answer> {
  for (let made = 1; ; made++) {
    try {
      return attempt();
    } catch (error) {
      failed(error, made);
      if (made > RETRIES) throw error;
      yield retryMs * 2 ** (made - 1);
    }
  }
}
