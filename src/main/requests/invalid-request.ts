// A request of the page that does not have the form its channel takes.
import type { CodedMessage } from '@orvane/shared';

export class IpcValidationError extends Error {
  override readonly name = 'IpcValidationError';
  /** The player's words, where a field has them. */
  readonly coded: CodedMessage | null;

  constructor(detail: string, coded: CodedMessage | null = null) {
    super(detail);
    this.coded = coded;
  }
}
