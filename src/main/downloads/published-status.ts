// What a controller says of itself, now and at every change.

export class PublishedStatus<Status extends object> {
  readonly #listeners = new Set<(status: Status) => void>();
  #status: Status;

  constructor(status: Status) {
    this.#status = status;
  }

  readonly current = (): Status => this.#status;

  /** Answers what ends the subscription. */
  readonly subscribe = (listener: (status: Status) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  change(change: Partial<Status>): Status {
    this.#status = { ...this.#status, ...change };
    for (const listener of this.#listeners) listener(this.#status);
    return this.#status;
  }

  /** Nobody hears of a change any more. */
  dispose(): void {
    this.#listeners.clear();
  }
}
