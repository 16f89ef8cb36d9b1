// How a screen talks to the main process: the bridge, one loading state, pushed events, and refusals in words.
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

/** Before its own words a refusal names its request: for the log, where nobody catches it. The player reads the rest. */
const SHELL_PREFIX = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;

/** Tells a page that stands outside its window from a request that failed. */
class BridgeMissingError extends Error {
  override readonly name = 'BridgeMissingError';

  constructor() {
    super('The global "orvane" is missing: this page does not run inside the window of Orvane.');
  }
}

/** The bridge object. Ask for it at the moment of each request. */
export function orvane(): OrvaneBridge {
  if (globalThis.orvane === undefined) throw new BridgeMissingError();
  return globalThis.orvane;
}

function stripIpcPrefix(message: string): string {
  return message.replace(SHELL_PREFIX, '');
}

/** The coded message that a refusal carries, or null. */
export function decodeIpcError(message: string): CodedMessage | null {
  const text = stripIpcPrefix(message);
  if (!text.startsWith(IPC_ERROR_PREFIX)) return null;
  try {
    const value: unknown = JSON.parse(text.slice(IPC_ERROR_PREFIX.length));
    return isCoded(value) ? value : null;
  } catch {
    return null; // Not ours after all: the caller shows the message as it stands.
  }
}

/** What a failure says, not yet in the player's words. What a component throws may be no error at all. */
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

/** Lets one load run at a time and remembers that another one was asked for meanwhile. */
export class ReloadGate {
  running = false;
  queued = false;

  /** A load starts: it answers every reload that was asked for until now. */
  started(): void {
    this.running = true;
    this.queued = false;
  }

  /** True when a load may start at once; else it is remembered. */
  request(): boolean {
    if (this.running) this.queued = true;
    return !this.running;
  }

  /** True when another load was asked for while this one ran. */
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
  /** Stays the same function for the component's life. */
  reload: () => void;
}

/** Loads what the key names, again whenever the key changes or `reload` is called. Only the newest answer counts. */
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
 * Hears one pushed event for the component's life, always with the newest handler. In a plain browser tab there is none
 * to hear: that the bridge is missing is for requests to say.
 */
export function useIpcEvent<E extends EventName>(
  event: E,
  handler: (payload: EventContract[E]) => void,
): void {
  const hear = useEffectEvent(handler);
  useEffect(() => globalThis.orvane?.on(event, (payload) => hear(payload)), [event]);
}
