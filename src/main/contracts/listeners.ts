// Tells events to their listeners, in the order in which the events came. When one listener fails, the others still
// hear.
import { errorMessage } from '@orvane/base';
import type { Log } from '../log/json-lines.ts';

/** An event and what it carries. */
type Told<Events> = { [Event in keyof Events]: [event: Event, payload: Events[Event]] }[keyof Events];

export type Listener<Events> = (...told: Told<Events>) => void;

export class Listeners<Events> {
  readonly #log: Log;
  readonly #listeners = new Set<Listener<Events>>();

  constructor(log: Log) {
    this.#log = log;
  }

  /** Adds a listener of all events and returns what removes it. */
  subscribe(listener: Listener<Events>): () => void {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  }

  /** Adds a listener of one event and returns what removes it. */
  on<Event extends keyof Events>(event: Event, listener: (payload: Events[Event]) => void): () => void {
    return this.subscribe((told, payload) => {
      if (told === event) listener(payload as Events[Event]);
    });
  }

  emit<Event extends keyof Events>(event: Event, payload: Events[Event]): void {
    for (const listener of this.#listeners) {
      try {
        listener(...([event, payload] as Told<Events>));
      } catch (error) {
        this.#log('error', 'listener.failed', { listener: String(event), error: errorMessage(error) });
      }
    }
  }

  clear(): void {
    this.#listeners.clear();
  }
}
