// A controller that says how it is doing, now and at every change.
import type { EventName } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import { Listeners } from './listeners.ts';

export class PublishedStatus<Status extends object> {
  readonly #event: EventName;
  readonly #listeners: Listeners<Record<EventName, Status>>;
  #status: Status;

  /** `event` only names the status when the failure of a listener is logged. */
  constructor(event: EventName, log: Log, status: Status) {
    this.#event = event;
    this.#status = status;
    this.#listeners = new Listeners(log);
  }

  status(): Status {
    return this.#status;
  }

  /** Adds a listener and returns what removes it. */
  subscribe(listener: (status: Status) => void): () => void {
    return this.#listeners.on(this.#event, listener);
  }

  protected change(change: Partial<Status>): Status {
    this.#status = { ...this.#status, ...change };
    this.#listeners.emit(this.#event, this.#status);
    return this.#status;
  }

  /** Removes all listeners. */
  dispose(): void {
    this.#listeners.clear();
  }
}
