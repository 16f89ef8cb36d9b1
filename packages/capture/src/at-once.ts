// Takes work that is written in steps, for the sake of those who let others have their turn in between, all at once.

export function atOnce<Answer>(work: Generator<void, Answer>): Answer {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
