// Why a run of uploads ends before everything is sent.
import { CodedError, type CodedMessage } from '@orvane/shared';

export class UploadStop extends CodedError {
  override readonly name = 'UploadStop';
  readonly state: 'error' | 'paused';
  /** How long the intake asked to be left alone. */
  readonly waitMs: number;

  constructor(state: UploadStop['state'], message: CodedMessage, waitMs = 0) {
    super(message);
    this.state = state;
    this.waitMs = waitMs;
  }
}
