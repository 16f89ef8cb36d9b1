// Lets pieces of work wait for each other.

/** Gives a function that begins each piece of work once the piece before has ended, even when that one failed. */
export function oneAfterAnother(): <Result>(work: () => Result | Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const done = last.then(work);
    last = done.catch(() => undefined);
    return done;
  };
}
