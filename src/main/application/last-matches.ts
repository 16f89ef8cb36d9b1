// Once the window has closed, asks the player to make room on the disk for matches and boss attempts that would
// otherwise be lost.
import { activeLocale } from '@orvane/shared';
import type { Unsaved } from '../contracts/unsaved.ts';
import type { Shell } from '../shell/shell.ts';
import { unsavedQuestion } from '../words/words.ts';

export class LastMatches {
  readonly #shell: Shell;
  /** Settles when the system asks the application to end: nobody is there to answer a question then. */
  readonly #leftAlone: Promise<'left alone'>;
  #question = new AbortController();

  constructor(shell: Shell, leftAlone: Promise<'left alone'>) {
    this.#shell = shell;
    this.#leftAlone = leftAlone;
    void leftAlone.then(() => this.askAnew());
  }

  /** An open question cannot be brought to the front, so it is closed and asked again. */
  askAnew(): void {
    this.#question.abort();
  }

  /** Tries until all are stored, the player gives up the rest, or nobody is there to ask. */
  async store(tryOnce: () => Promise<Unsaved[]>): Promise<void> {
    for (;;) {
      const unsaved = await Promise.race([tryOnce(), this.#leftAlone]);
      if (unsaved === 'left alone' || unsaved.length === 0) return;
      this.#question = new AbortController();
      const { signal } = this.#question;
      const answer = await this.#shell.ask(unsavedQuestion(unsaved), activeLocale().ui, signal);
      // The first button is "Try again".
      if (answer !== 0 && !signal.aborted) return;
    }
  }
}
