// Long work that is done in short steps, so that it holds up nothing else.
import { setImmediate } from 'node:timers/promises';

/** How long the work may go on before whatever else is waiting gets its turn. */
const TURN_MS = 8;

/** How many pieces of work are under way. */
let underWay = 0;

/** Whether somebody waits for an answer that is made in steps: what nobody waits for can come after it. */
export function isAnswering(): boolean {
  return underWay > 0;
}

/** Once the signal has fired, no further step is taken, and the answer is a failure with its reason. */
export async function inSteps<Answer>(work: Generator<void, Answer>, signal?: AbortSignal): Promise<Answer> {
  underWay++;
  try {
    for (let turn = performance.now(); ; ) {
      signal?.throwIfAborted();
      const step = work.next();
      if (step.done) return step.value;
      if (performance.now() - turn < TURN_MS) continue;
      await setImmediate();
      turn = performance.now();
    }
  } finally {
    underWay--;
  }
}

/** Takes all steps one after the other. */
export function atOnce<Answer>(work: Generator<void, Answer>): Answer {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
