// The one error of everything done with the capture program, and how its words become a message for the player.
import { errorMessage } from '@orvane/base';
import type { CodedMessage, CodedParam, KeyWithin } from '@orvane/shared';
import { english } from '../words/words.ts';
import type { CaptureParams, CaptureWords, ExitInfo, InterfaceSelection } from './types.ts';

type CaptureKey = KeyWithin<'pipeline.capture'>;
export type AdviceKey = KeyWithin<'preflight.advice'>;

type CaptureErrorCode =
  | 'interfaces-timeout'
  | 'dumpcap-missing'
  | 'interfaces-failed'
  | 'probe-failed'
  | 'spawn-failed'
  | 'gave-up'
  | 'already-started'
  | 'bytes-consumed';

export class CaptureError extends Error {
  /** Tells failures apart, even those that have the same words or none. */
  readonly code: CaptureErrorCode;
  /** Null for a failure that no player meets. */
  readonly key: CaptureKey | null;
  readonly params: CaptureParams | null;

  constructor(
    code: CaptureErrorCode,
    message: string,
    key: CaptureKey | null = null,
    params: CaptureParams | null = null,
  ) {
    super(message);
    this.name = 'CaptureError';
    this.code = code;
    this.key = key;
    this.params = params;
  }
}

/** Automatic adapter selection failed; the result tells how far it came. */
export class SelectionError extends CaptureError {
  readonly result: InterfaceSelection;

  /** Keeps the failure's words. One that is no `CaptureError` is a fault in the probe, and has only its message. */
  constructor(failure: unknown, result: InterfaceSelection) {
    const { key, params } = failure instanceof CaptureError ? failure : {};
    super('probe-failed', errorMessage(failure), key, params);
    this.name = 'SelectionError';
    this.result = result;
  }
}

/** The error of a failure that the catalog has words for. */
export function captureFailure(
  code: CaptureErrorCode,
  key: CaptureKey,
  params: CaptureParams | null = null,
): CaptureError {
  const message = english(`pipeline.capture.${key}`, codedParams(params ?? {}));
  return new CaptureError(code, message, key, params);
}

export function adviceWords(key: AdviceKey, params?: CaptureParams): CaptureWords {
  const text = english(`preflight.advice.${key}`, codedParams(params ?? {}));
  return params ? { key, params, text } : { key, text };
}

/** The player's words of a failure, or its plain message when it has none. */
export function captureText(error: unknown): CaptureWords | string {
  if (!(error instanceof CaptureError) || error.key === null) return errorMessage(error);
  const { key, params, message } = error;
  return params ? { key, params, text: message } : { key, text: message };
}

/** How a child ended, in one line, with the reason that it gave. */
export function describeExit({ error, signal, code, stderrTail }: ExitInfo): string {
  if (error !== null) return error;
  if (signal !== null) return `signal ${signal}`;
  // The log may end with the output of several children. This child's output stands after the last header.
  const complaint = complaintOf(stderrTail.slice(Math.max(0, stderrTail.lastIndexOf(LOG_HEADER))));
  return `code ${code ?? 'unknown'}${complaint === null ? '' : `: ${complaint}`}`;
}

/** How the header of each start begins in the capture program's log. */
export const LOG_HEADER = '--- ';
const ANNOUNCEMENT = /^(--|Capturing on\b|File:|Packets (captured|received))/;

/** The first thing that the capture program complained of, without its full stop. */
export function complaintOf(errorOutput: string): string | null {
  const lines = errorOutput.split('\n').map((line) => line.trim());
  return lines.find((line) => line !== '' && !ANNOUNCEMENT.test(line))?.replace(/\.$/, '') ?? null;
}

// ---- In this folder, message keys have no namespace. It is added here. ----

export function captureCoded(words: CaptureWords): CodedMessage {
  return codedIn('pipeline.capture', words);
}

export function adviceCoded(words: CaptureWords): CodedMessage {
  return codedIn('preflight.advice', words);
}

function codedIn(namespace: string, { key, params, text }: CaptureWords): CodedMessage {
  const code = `${namespace}.${key}`;
  return params ? { code, params: codedParams(params), text } : { code, text };
}

function codedParams(params: CaptureParams): Record<string, CodedParam> {
  const entries = Object.entries(params).map(([name, value]) => [
    name,
    typeof value === 'object' ? captureCoded(value) : value,
  ]);
  return Object.fromEntries(entries);
}
