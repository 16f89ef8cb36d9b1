// Keeps an answer that takes long to make until what it was made from changes.

export class KeptAnswer<Answer> {
  readonly #version: () => string;
  readonly #work: () => Promise<Answer>;
  #last: { version: string; answer: Promise<Answer> } | null = null;

  /** `version` names the state of what the answer is made from. */
  constructor(version: () => string, work: () => Promise<Answer>) {
    this.#version = version;
    this.#work = work;
  }

  /** After a change, the work on the answer before is awaited first, so that no two are in the making. */
  async get(): Promise<Answer> {
    while (this.#last !== null && this.#last.version !== this.#version()) {
      const last = this.#last;
      await last.answer.catch(() => {});
      if (this.#last === last) this.#last = null;
    }
    if (this.#last === null) {
      const started = { version: this.#version(), answer: this.#work() };
      this.#last = started;
      // A failure is not kept: the next request tries again.
      started.answer.catch(() => {
        if (this.#last === started) this.#last = null;
      });
    }
    return this.#last.answer;
  }
}
