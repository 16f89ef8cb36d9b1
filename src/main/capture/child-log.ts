// The file that keeps what the capture program complains of, under one header line for each start.

import { appendFileSync, openSync, readFileSync } from 'node:fs';
import { errorMessage } from '@orvane/base';
import { captureFailure, LOG_HEADER } from './errors.ts';

const TAIL_BYTES = 2048;

/** Writes the header and opens the file for the child. Fails with a `CaptureError`. */
export function openChildLog(path: string, header: string): number {
  try {
    appendFileSync(path, `${LOG_HEADER}${header}\n`, { mode: 0o600 });
    return openSync(path, 'a');
  } catch (error) {
    throw captureFailure('spawn-failed', 'log-unopenable', { path, error: errorMessage(error) });
  }
}

/** The end of the file, which is small: each start adds a few lines. Empty when it cannot be read. */
export function childLogTail(path: string): string {
  try {
    return readFileSync(path).subarray(-TAIL_BYTES).toString().trimEnd();
  } catch {
    return '';
  }
}
