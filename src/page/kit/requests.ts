// How a screen talks to the main process: requests, their loading state and errors, and pushed events.
import {
  type CodedMessage,
  type EventContract,
  type EventName,
  IPC_ERROR_PREFIX,
  isCoded,
  textOf,
} from '@orvane/shared';
import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import type { OrvaneBridge } from '../../bridge/bridge.ts';
import { formatCoded } from './messages.tsx';

/** The start of a failed request's message. It names the request, for the console when nobody catches the failure. */
const SHELL_PREFIX = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;

/** Thrown when the page runs in a plain browser tab and not in Orvane's window. */
class BridgeMissingError extends Error {
  override readonly name = 'BridgeMissingError';

  constructor() {
    super('The global "orvane" is missing: this page does not run inside the window of Orvane.');
  }
}

/** The bridge to the main process. Call this for each request, as it throws in a plain browser tab. */
export function orvane(): OrvaneBridge {
  if (globalThis.orvane === undefined) throw new BridgeMissingError();
  return globalThis.orvane;
}

function stripIpcPrefix(message: string): string {
  return message.replace(SHELL_PREFIX, '');
}

/** The coded message in the text of a failed request, or null. */
export function decodeIpcError(message: string): CodedMessage | null {
  const text = stripIpcPrefix(message);
  if (!text.startsWith(IPC_ERROR_PREFIX)) return null;
  try {
    const value: unknown = JSON.parse(text.slice(IPC_ERROR_PREFIX.length));
    return isCoded(value) ? value : null;
  } catch {
    return null; // No coded message after all: the caller shows the text unchanged.
  }
}

/** The message of a failure, not yet in the player's language. `cause` may be any value that was thrown. */
export function ipcError(cause: unknown): CodedMessage | string {
  if (!(cause instanceof Error)) return String(cause);
  return decodeIpcError(cause.message) ?? stripIpcPrefix(cause.message);
}

/** Why a request failed, in the player's language. */
export function errorMessage(cause: unknown): string {
  return formatCoded(ipcError(cause));
}

/** Why a request failed, in English, for the log. */
export function errorLine(cause: unknown): string {
  return textOf(ipcError(cause));
}

/** Lets one load run at a time. If another one is requested during a load, it runs afterwards. */
export class ReloadGate {
  running = false;
  queued = false;

  /** Call when a load starts. It also serves all requests so far. */
  started(): void {
    this.running = true;
    this.queued = false;
  }

  /** Requests a load. True if it may start at once; else it is queued. */
  request(): boolean {
    if (this.running) this.queued = true;
    return !this.running;
  }

  /** Call when a load has ended. True if another one is queued. */
  settled(): boolean {
    const { queued } = this;
    this.running = false;
    this.queued = false;
    return queued;
  }
}

export interface AsyncState<T> {
  /** The last answer, kept through reloads and failures. */
  data: T | null;
  /** The last failure, in the player's language. */
  error: string | null;
  loading: boolean;
  /** Always the same function, so that it can be a dependency of an effect. */
  reload: () => void;
}

/** Calls `load` at first, when `key` changes and when `reload` is called. Only the newest answer counts. */
export function useAsync<T>(load: () => Promise<T>, key: string): AsyncState<T> {
  const [state, setState] = useState<Omit<AsyncState<T>, 'reload'>>({
    data: null,
    error: null,
    loading: true,
  });
  const [tick, setTick] = useState(0);
  const [gate] = useState(() => new ReloadGate());
  const loadNow = useEffectEvent(load);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key and the tick say when to load again
  useEffect(() => {
    let isNewest = true;
    const settle = (result: { data: T } | { error: string }) => {
      if (!isNewest) return;
      setState((last) => ({ ...last, error: null, ...result, loading: false }));
      if (gate.settled()) setTick((count) => count + 1);
    };
    gate.started();
    setState((last) => (last.loading ? last : { ...last, loading: true }));
    loadNow().then(
      (data) => settle({ data }),
      (cause: unknown) => settle({ error: errorMessage(cause) }),
    );
    return () => {
      isNewest = false;
    };
  }, [key, tick, gate]);

  const reload = useCallback(() => {
    if (gate.request()) setTick((count) => count + 1);
  }, [gate]);
  return { ...state, reload };
}

/**
 * Calls the newest handler for every pushed event of this name, as long as the component is drawn. Does nothing in a
 * plain browser tab, where there are no events.
 */
export function useIpcEvent<E extends EventName>(
  event: E,
  handler: (payload: EventContract[E]) => void,
): void {
  const hear = useEffectEvent(handler);
  useEffect(() => globalThis.orvane?.on(event, (payload) => hear(payload)), [event]);
}
