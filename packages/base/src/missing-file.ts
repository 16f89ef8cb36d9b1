// Reads what may not be there.
import { errorCode } from './error-text.ts';

/** Null for a file that is not there. One that another program holds for a moment is: reading it fails. */
export function unlessMissing<Content>(read: () => Content): Content | null {
  try {
    return read();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}
