// Measures the longest time for which some work kept the main process from doing anything else.

/**
 * The longest time in ms between two turns of the event loop, from the moment the work begins. Node's own
 * `monitorEventLoopDelay` misses a pause with which the work begins or ends.
 */
export async function longestPause(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let isDone = false;
  const turn = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isDone) setImmediate(turn);
  };
  setImmediate(turn);
  try {
    await work();
  } finally {
    turn();
    isDone = true;
  }
  return longest;
}
