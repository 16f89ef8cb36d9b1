// For the requests of a screen's buttons: which one is running, and why the last one failed.
import { useState } from 'react';
import { errorMessage } from './requests.ts';

export interface Action<Name extends string = string> {
  busy: boolean;
  /** The name of the running request; the newest if several run. */
  running: Name | null;
  error: string | null;
  /** The name of the request that failed with `error`. */
  failed: Name | null;
  run(request: () => Promise<unknown>, name?: Name): void;
}

export function useAction<Name extends string = string>(): Action<Name> {
  const [running, setRunning] = useState<{ name: Name | null } | null>(null);
  const [failure, setFailure] = useState<{ name: Name | null; error: string } | null>(null);
  async function run(request: () => Promise<unknown>, name: Name | null = null) {
    const mine = { name };
    setRunning(mine);
    setFailure(null);
    try {
      await request();
    } catch (cause) {
      setFailure({ name, error: errorMessage(cause) });
    } finally {
      setRunning((newest) => (newest === mine ? null : newest));
    }
  }
  return {
    busy: running !== null,
    running: running?.name ?? null,
    error: failure?.error ?? null,
    failed: failure?.name ?? null,
    run: (request, name) => void run(request, name),
  };
}
