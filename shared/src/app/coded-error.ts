// An error with a message for the player, and the prefix that marks such a message on its way to the page.
import type { CodedMessage } from './coded-message.ts';

/** The page gets only the text of a request's error: after this prefix, that is a coded message as JSON. */
export const IPC_ERROR_PREFIX = 'orvane-error:';

export class CodedError extends Error {
  override readonly name: string = 'CodedError';
  readonly coded: CodedMessage;

  constructor(coded: CodedMessage, options?: ErrorOptions) {
    super(coded.text, options);
    this.coded = coded;
  }
}
