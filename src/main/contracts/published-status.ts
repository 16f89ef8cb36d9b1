// A controller that says how it is doing, now and at every change.
import type { EventName } from '@orvane/shared';
import type { Log } from '../log/json-lines.ts';
import { Listeners } from './listeners.ts';

export class PublishedStatus<Status extends object> {
  readonly #event: EventName;
  readonly #listeners: Listeners<Record<EventName, Status>>;
  #status: Status;

  /** The event only names the status in the log. */
  constructor(event: EventName, log: Log, status: Status) {
    this.#event = event;
    this.#status = status;
    this.#listeners = new Listeners(log);
  }

  status(): Status {
    return this.#status;
  }

  /** Answers what ends the subscription. */
  subscribe(listener: (status: Status) => void): () => void {
    return this.#listeners.on(this.#event, listener);
  }

  protected change(change: Partial<Status>): Status {
    this.#status = { ...this.#status, ...change };
    this.#listeners.emit(this.#event, this.#status);
    return this.#status;
  }

  /** Nobody hears of a change any more. */
  dispose(): void {
    this.#listeners.clear();
  }
}
