// A failure that already has its words for the player, and how such words travel to the page.
import type { CodedMessage } from './coded-message.ts';

/** Stands before the JSON of a coded message in the message of a refused request. */
export const IPC_ERROR_PREFIX = 'orvane-error:';

export class CodedError extends Error {
  override readonly name: string = 'CodedError';
  readonly coded: CodedMessage;

  constructor(coded: CodedMessage, options?: ErrorOptions) {
    super(coded.text, options);
    this.coded = coded;
  }
}
