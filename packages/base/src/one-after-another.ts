// Runs pieces of work one after another.

/** Gives a function that takes pieces of work. Each piece begins when the piece before it has ended or failed. */
export function oneAfterAnother(): <Result>(work: () => Result | Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const done = last.then(work);
    last = done.catch(() => undefined);
    return done;
  };
}
