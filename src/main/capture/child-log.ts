// The file that keeps what the capture program complains of, under one header line for each start.

import { appendFileSync, closeSync, fstatSync, openSync, readSync } from 'node:fs';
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

/** The end of the file; empty when it cannot be read. */
export function childLogTail(path: string): string {
  try {
    const file = openSync(path, 'r');
    try {
      const { size } = fstatSync(file);
      const tail = Buffer.alloc(Math.min(size, TAIL_BYTES));
      const read = readSync(file, tail, 0, tail.length, size - tail.length);
      return tail.toString('utf8', 0, read).trimEnd();
    } finally {
      closeSync(file);
    }
  } catch {
    return '';
  }
}
