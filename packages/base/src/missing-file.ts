// Reads a file that may not exist.
import { errorCode } from './error-text.ts';

/** What `read` gives, or null when the file does not exist. Any other error is thrown, for example of a locked file. */
export function unlessMissing<Content>(read: () => Content): Content | null {
  try {
    return read();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}
