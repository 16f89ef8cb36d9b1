// Keeps an answer that takes long to make until what it was made from changes.

export class KeptAnswer<Answer> {
  readonly #version: () => string;
  readonly #work: () => Promise<Answer>;
  #last: { version: string; answer: Answer } | null = null;
  #turn: Promise<unknown> = Promise.resolve();

  /** `version` names the state of what the answer is made from. */
  constructor(version: () => string, work: () => Promise<Answer>) {
    this.#version = version;
    this.#work = work;
  }

  /** Requests take turns: those that waited while an answer was made find it here, if it is still right. */
  get(): Promise<Answer> {
    const answer = this.#turn.then(async () => {
      const version = this.#version();
      if (this.#last?.version !== version) this.#last = { version, answer: await this.#work() };
      return this.#last.answer;
    });
    this.#turn = answer.catch(() => {});
    return answer;
  }
}
