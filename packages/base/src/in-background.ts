// Work that nobody waits for: one short step at a time, for as long as the application runs anyway.
import { isAnswering } from './in-steps.ts';

/** A number that it yields is how many milliseconds it wants to rest, instead of the usual pause. */
export type BackgroundWork = Generator<unknown, unknown>;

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

export interface Background {
  /** Ends the work before its next step. */
  stop(): void;
  /** Settled when the work has ended, however that came. */
  done: Promise<void>;
}

export function inBackground(work: BackgroundWork, { pauseMs = 0, failed }: BackgroundOptions): Background {
  const { promise: done, resolve: end } = Promise.withResolvers<void>();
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
      const { done, value } = work.next();
      if (done) end();
      else rest(typeof value === 'number' ? value : pauseMs);
    } catch (error) {
      failed(error);
      end();
    } finally {
      lastStepAt = performance.now();
    }
  };
  rest(0);
  return {
    stop: () => {
      clearTimeout(timer);
      work.return(undefined);
      end();
    },
    done,
  };
}

/** How often a failed attempt is made again. */
const RETRIES = 5;

/** Makes an attempt again when it fails, after a wait that is twice as long each time. Throws the last failure. */
export function* retrying<Answer>(
  attempt: () => Generator<unknown, Answer>,
  retryMs: number,
  failed: (error: unknown, attempt: number) => void,
): Generator<unknown, Answer> {
  for (let made = 1; ; made++) {
    try {
      return yield* attempt();
    } catch (error) {
      failed(error, made);
      if (made > RETRIES) throw error;
      yield retryMs * 2 ** (made - 1);
    }
  }
}
