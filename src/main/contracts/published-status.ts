// A controller that says how it is doing, now and at every change.
import type { EventContract } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import { Listeners } from './listeners.ts';

export class PublishedStatus<Event extends 'updater:status' | 'catalogPack:status' | 'upload:status'> {
  readonly #event: Event;
  readonly #listeners: Listeners<EventContract>;
  #status: EventContract[Event];

  constructor(event: Event, log: Log, status: EventContract[Event]) {
    this.#event = event;
    this.#status = status;
    this.#listeners = new Listeners(log);
  }

  status(): EventContract[Event] {
    return this.#status;
  }

  /** Answers what ends the subscription. */
  subscribe(listener: (status: EventContract[Event]) => void): () => void {
    return this.#listeners.on(this.#event, listener);
  }

  protected change(change: Partial<EventContract[Event]>): EventContract[Event] {
    this.#status = { ...this.#status, ...change };
    this.#listeners.emit(this.#event, this.#status);
    return this.#status;
  }

  /** Nobody hears of a change any more. */
  dispose(): void {
    this.#listeners.clear();
  }
}
