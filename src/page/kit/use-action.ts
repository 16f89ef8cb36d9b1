// The requests that a screen's buttons set off: which of them runs, and the words of the last failure.
import { useState } from 'react';
import { errorMessage } from './requests.ts';

export interface Action<Name extends string = string> {
  busy: boolean;
  /** Which of several requests runs, the newest if there are more. */
  running: Name | null;
  error: string | null;
  /** Which of several requests the error is of. */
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
