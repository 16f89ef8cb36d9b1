// Reads what may not be there.
import { errorCode } from './error-text.ts';

/** Null for a file that is not there. One that cannot be read right now is there: its error is passed on. */
export function unlessMissing<Content>(read: () => Content): Content | null {
  try {
    return read();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}
