// For tests: random numbers, the same at every run.

/** Gives a function that returns random whole numbers from 0 to `below - 1`. */
export function randomNumbers(seed: number): (below: number) => number {
  return (below) => {
    seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
    return Math.floor((seed / 2 ** 32) * below);
  };
}
