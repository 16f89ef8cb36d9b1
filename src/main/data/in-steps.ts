// Works on a long answer step by step, so that it holds up no other.
import { setImmediate } from 'node:timers/promises';

/** How long the work may go on before whatever else is waiting gets its turn. */
const TURN_MS = 8;

export async function inSteps<Answer>(work: Generator<void, Answer>): Promise<Answer> {
  for (let turn = performance.now(); ; ) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() - turn < TURN_MS) continue;
    await setImmediate();
    turn = performance.now();
  }
}
