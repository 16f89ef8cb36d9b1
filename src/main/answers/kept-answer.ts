// Keeps an answer that takes long to make until what it was made from changes.
import { oneAfterAnother } from '@orvane/base';

export class KeptAnswer<Answer> {
  readonly #version: () => string;
  readonly #work: () => Promise<Answer>;
  #last: { version: string; answer: Answer } | null = null;
  readonly #inTurn = oneAfterAnother();

  /** `version` gives another text whenever the answer has to be made anew. */
  constructor(version: () => string, work: () => Promise<Answer>) {
    this.#version = version;
    this.#work = work;
  }

  /** Requests that come while an answer is being made wait, and get the same one if it is still right. */
  get(): Promise<Answer> {
    return this.#inTurn(async () => {
      const version = this.#version();
      if (this.#last?.version !== version) this.#last = { version, answer: await this.#work() };
      return this.#last.answer;
    });
  }
}
