// Long work that is done in short steps, so that it holds up nothing else.
import { setImmediate } from 'node:timers/promises';

/** How long the work may go on before whatever else is waiting gets its turn. */
const TURN_MS = 8;

/** How many pieces of work are under way that somebody waits for. */
let awaited = 0;

/** Whether somebody waits for work: what nobody waits for can come after it. */
export function isAnswering(): boolean {
  return awaited > 0;
}

/** Lets work in the background wait until this is done. */
export async function answering<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  awaited++;
  try {
    return await work();
  } finally {
    awaited--;
  }
}

/** The same steps with fewer pauses: only after so many that others should have their turn. */
export function* withFewerPauses<Answer>(work: Generator<void, Answer>): Generator<void, Answer> {
  for (let turn = performance.now(); ; ) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() - turn < TURN_MS) continue;
    yield;
    turn = performance.now();
  }
}

/** Once the signal has fired, no further turn is taken, and the answer is a failure with its reason. */
export function inSteps<Answer>(work: Generator<void, Answer>, signal?: AbortSignal): Promise<Answer> {
  return answering(async () => {
    const turns = withFewerPauses(work);
    for (;;) {
      signal?.throwIfAborted();
      const turn = turns.next();
      if (turn.done) return turn.value;
      await setImmediate();
    }
  });
}

/** For those who let nobody have a turn in between. */
export function atOnce<Answer>(work: Generator<void, Answer>): Answer {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
