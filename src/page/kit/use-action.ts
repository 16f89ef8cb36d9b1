// One request at a time that a button sets off, with the words of its last failure.
import { useState } from 'react';
import { errorMessage } from './requests.ts';

export interface Action {
  busy: boolean;
  error: string | null;
  run(request: () => Promise<unknown>): void;
}

export function useAction(): Action {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  async function run(request: () => Promise<unknown>) {
    setBusy(true);
    setError(null);
    try {
      await request();
    } catch (cause) {
      setError(errorMessage(cause));
    } finally {
      setBusy(false);
    }
  }
  return { busy, error, run: (request) => void run(request) };
}
