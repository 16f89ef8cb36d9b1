// Lets pieces of work wait for each other.

/** Each piece that the answer is given begins once the one before has ended. One that fails holds up none. */
export function oneAfterAnother(): <Result>(work: () => Result | Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const done = last.then(work);
    last = done.catch(() => undefined);
    return done;
  };
}
