// What the intake service can answer, and what each answer means for an upload.
import { type CodedMessage, coded } from '@orvane/shared';
import { stopMessage } from './upload-texts.ts';

export type IntakeAnswer =
  /** No usable answer came. */
  | { kind: 'failed'; message: CodedMessage }
  /** The intake has the bundle, or waits for it. It may ask for captures, which never leave this computer. */
  | { kind: 'status'; stage: 'awaiting-bundle' | 'challenged'; asked: number }
  | { kind: 'error'; status: number; error: string | null; findings: string[]; retryAfter: string | null };

export type IntakeAction =
  /** The intake has the bundle. */
  | { kind: 'record'; asked: number }
  /** The intake waits for the bundle. */
  | { kind: 'bundle' }
  /** The intake knows nothing of the bundle any more. */
  | { kind: 'repost' }
  /** The intake will never take this manifest, or this bundle. */
  | { kind: 'refuse'; error: string; findings: string[] }
  /** The intake did not get the bytes that were announced. */
  | { kind: 'requeue'; error: string }
  | { kind: 'wait'; ms: number }
  | { kind: 'pause' | 'retry'; message: CodedMessage };

const DEFAULT_WAIT_MS = 60_000;
const SHORTEST_WAIT_MS = 1_000;
export const LONGEST_WAIT_MS = 3_600_000;
/** The one form in which dates are written today. `Date.parse` would also take "in 5". */
const HTTP_DATE = /^[A-Z][a-z]{2}, \d\d [A-Z][a-z]{2} \d{4} \d\d:\d\d:\d\d GMT$/;

const REFUSALS = {
  manifest: ['422 invalid-manifest', '422 bad-signature', '409 conflict'],
  bundle: ['422 invalid-bundle'],
};
const WRONG_BYTES = ['422 size-mismatch', '422 hash-mismatch'];
export const UNKNOWN_BUNDLE = '404 unknown-bundle';

export function responseAction(step: 'manifest' | 'bundle', answer: IntakeAnswer, now: Date): IntakeAction {
  if (answer.kind === 'failed') return { kind: 'retry', message: answer.message };
  if (answer.kind === 'status') {
    if (answer.stage === 'challenged') return { kind: 'record', asked: answer.asked };
    return step === 'manifest'
      ? { kind: 'bundle' }
      : { kind: 'retry', message: stopMessage('unacknowledged') };
  }
  const { status, findings, retryAfter } = answer;
  if (status === 429) return { kind: 'wait', ms: retryAfterMs(retryAfter, now) };
  const error = answer.error ?? '';
  const said = saidOf(answer);
  if (said === '503 not-configured') return { kind: 'pause', message: coded('upload.paused.not-configured') };
  if (said === '403 not-allowed') return { kind: 'pause', message: coded('upload.paused.not-allowed') };
  if (REFUSALS[step].includes(said)) return { kind: 'refuse', error, findings };
  if (step === 'bundle' && WRONG_BYTES.includes(said)) return { kind: 'requeue', error };
  if (step === 'bundle' && said === UNKNOWN_BUNDLE) return { kind: 'repost' };
  const message = error
    ? stopMessage('answered-error', { status: `${status}`, error })
    : stopMessage('answered', { status: `${status}` });
  return { kind: 'retry', message };
}

/** The status and the code of an error, as "404 unknown-bundle". */
export function saidOf(answer: IntakeAnswer): string {
  return answer.kind === 'error' ? `${answer.status} ${answer.error}` : '';
}

/** How long the intake asks to wait: in seconds, or until a moment. */
export function retryAfterMs(header: string | null, now: Date): number {
  const text = header?.trim() ?? '';
  let ms = DEFAULT_WAIT_MS;
  if (/^\d{1,9}$/.test(text)) ms = Number(text) * 1000;
  else if (HTTP_DATE.test(text)) ms = Date.parse(text) - now.getTime();
  if (Number.isNaN(ms)) ms = DEFAULT_WAIT_MS;
  return Math.min(Math.max(ms, SHORTEST_WAIT_MS), LONGEST_WAIT_MS);
}
