// Closes the application in good order, and gives up when that takes too long.
import { setTimeout as wait } from 'node:timers/promises';
import type { Log } from '../log/json-lines.ts';

export const QUIT_DEADLINE_MS = 5_000;

/** What is open, by name, with how it is closed. */
export interface Closing {
  /** Closed first, all at once: each may take its time. */
  together: Record<string, () => unknown>;
  /** Closed afterwards, one after another: the steps above still use these. */
  inTurn: Record<string, () => unknown>;
}

/** True when everything was closed in time. When one step fails, the others are still closed. */
export async function closeAll(closing: Closing, log: Log, deadlineMs = QUIT_DEADLINE_MS): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => late.resolve(false), deadlineMs);
  const inTime = await Promise.race([close(closing, log), late.promise]);
  clearTimeout(timer);
  return inTime;
}

async function close({ together, inTurn }: Closing, log: Log): Promise<true> {
  const attempt = async ([name, step]: [string, () => unknown]) => {
    try {
      await step();
    } catch (error) {
      log('warn', 'app.closing-failed', { name, error: String(error) });
    }
  };
  await Promise.all(Object.entries(together).map(attempt));
  for (const entry of Object.entries(inTurn)) await attempt(entry);
  return true;
}

/** Node's work with files and host names, which runs on threads. The end of a process waits for them. */
const ON_THREADS = /^(FSReq|GetAddrInfo)/;
const THREADS_MS = 500;

/**
 * Ends this process once everything is closed. If a thread still waits for a network that is gone, the process is
 * killed, and its exit code is lost.
 */
export async function endProcess(code: number): Promise<void> {
  const isWaiting = () => process.getActiveResourcesInfo().some((name) => ON_THREADS.test(name));
  const start = performance.now();
  while (isWaiting()) {
    if (performance.now() - start > THREADS_MS) process.kill(process.pid, 'SIGKILL');
    await wait(10);
  }
  process.exit(code);
}
