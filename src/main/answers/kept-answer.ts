// Keeps an answer that takes long to make until what it was made from changes.
import { oneAfterAnother } from '@orvane/base';

export class KeptAnswer<Answer> {
  readonly #version: () => string;
  readonly #work: () => Promise<Answer>;
  #last: { version: string; answer: Answer } | null = null;
  readonly #inTurn = oneAfterAnother();

  /** `version` names the state of what the answer is made from. */
  constructor(version: () => string, work: () => Promise<Answer>) {
    this.#version = version;
    this.#work = work;
  }

  /** Requests that waited while an answer was made find it here, if it is still right. */
  get(): Promise<Answer> {
    return this.#inTurn(async () => {
      const version = this.#version();
      if (this.#last?.version !== version) this.#last = { version, answer: await this.#work() };
      return this.#last.answer;
    });
  }
}
