// Hands the pipeline's events to those who listen, in the order in which they came to listen.
import { errorMessage } from '@orvane/base';
import type { Log } from '../log/json-lines.ts';
import type { PipelineEvents } from './types.ts';

export type PipelineListener<Event extends keyof PipelineEvents> = (payload: PipelineEvents[Event]) => void;

export class Listeners {
  readonly #log: Log;
  readonly #sets: { [Event in keyof PipelineEvents]: Set<PipelineListener<Event>> } = {
    status: new Set(),
    'matches-changed': new Set(),
    drift: new Set(),
    'match-closed': new Set(),
  };

  constructor(log: Log) {
    this.#log = log;
  }

  /** Adds a listener and returns what removes it. */
  on<Event extends keyof PipelineEvents>(event: Event, listener: PipelineListener<Event>): () => void {
    const listeners = this.#sets[event];
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  emit<Event extends keyof PipelineEvents>(event: Event, payload: PipelineEvents[Event]): void {
    for (const listener of this.#sets[event]) {
      try {
        listener(payload);
      } catch (error) {
        this.#log('error', 'listener.failed', { listener: event, error: errorMessage(error) });
      }
    }
  }
}
