// Texts and codes of errors, for messages and for the log.
import { win32 } from 'node:path';

/** The text of whatever was thrown. */
export function errorMessage(cause: unknown): string {
  return cause instanceof Error ? cause.message : String(cause);
}

/** The code of a system error, such as "ENOENT"; the text of anything else. */
export function errorCode(error: unknown): string {
  return textIn(error, 'code') ?? errorMessage(error);
}

/** The error's text with file names in place of whole paths: the log must not tell where the player's files lie. */
export function fileErrorText(error: unknown): string {
  let text = errorMessage(error);
  // `win32.basename` splits a path at both kinds of slashes.
  for (const path of [textIn(error, 'path'), textIn(error, 'dest')])
    if (path) text = text.replaceAll(path, () => win32.basename(path));
  return text;
}

function textIn(value: unknown, name: string): string | null {
  const member =
    typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : null;
  return typeof member === 'string' ? member : null;
}
