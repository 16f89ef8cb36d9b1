// What the player is told about uploads, and what of an error may be told at all.
import { errorMessage } from '@orvane/base';
import { type CodedMessage, coded, type KeyWithin } from '@orvane/shared';

const ERROR_LENGTH = 160;
const MINUTE_MS = 60_000;

export function stopMessage(
  why: KeyWithin<'upload.stopped'>,
  params?: Record<string, string | CodedMessage>,
): CodedMessage {
  return coded(`upload.stopped.${why}`, params);
}

export function waitMessage(ms: number): CodedMessage {
  return coded('upload.paused.wait', { n: Math.max(1, Math.ceil(ms / MINUTE_MS)) });
}

/** Leaves out whatever names a bundle, a slice or a match. */
export function scrub(text: string): string {
  return text
    .replace(/[0-9a-f]{64}/gi, '…')
    .replace(/\d{10,}/g, '…')
    .slice(0, ERROR_LENGTH);
}

export function scrubbedError(cause: unknown): string {
  return scrub(errorMessage(cause));
}
