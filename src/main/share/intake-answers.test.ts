import { expect, test } from 'vitest';
import { type IntakeAnswer, responseAction, retryAfterMs } from './intake-answers.ts';

const NOW = new Date('2026-11-19T08:00:00.000Z');

test('a wait is read from seconds or a date, and is never endless', () => {
  const waits = [
    null,
    '0',
    ' 120 ',
    '7200',
    'in 5',
    '-3',
    'Thu, 19 Nov 2026 08:00:30 GMT',
    'Wed, 18 Nov 2026 08:00:30 GMT',
  ];
  expect(waits.map((header) => retryAfterMs(header, NOW) / 1000)).toEqual([60, 1, 120, 3600, 60, 60, 30, 1]);
});

const error = (status: number, code: string | null): IntakeAnswer => {
  return { kind: 'error', status, error: code, findings: [], retryAfter: null };
};
const waiting: IntakeAnswer = { kind: 'status', stage: 'awaiting-bundle', asked: 0 };
const taken: IntakeAnswer = { kind: 'status', stage: 'challenged', asked: 2 };

test.each<[IntakeAnswer, string, string]>([
  [waiting, 'bundle', 'upload.stopped.unacknowledged'],
  [taken, 'record', 'record'],
  [error(429, 'not-allowed'), 'wait', 'wait'],
  [error(503, 'not-configured'), 'upload.paused.not-configured', 'upload.paused.not-configured'],
  [error(503, null), 'upload.stopped.answered', 'upload.stopped.answered'],
  [error(403, 'not-allowed'), 'upload.paused.not-allowed', 'upload.paused.not-allowed'],
  [error(422, 'invalid-manifest'), 'refuse', 'upload.stopped.answered-error'],
  [error(409, 'conflict'), 'refuse', 'upload.stopped.answered-error'],
  [error(422, 'hash-mismatch'), 'upload.stopped.answered-error', 'requeue'],
  [error(404, 'unknown-bundle'), 'upload.stopped.answered-error', 'repost'],
  [error(204, null), 'upload.stopped.answered', 'upload.stopped.answered'],
])('%j means one thing for a manifest, and one for a bundle', (answer, manifest, bundle) => {
  const meaning = (step: 'manifest' | 'bundle') => {
    const action = responseAction(step, answer, NOW);
    return action.kind === 'retry' || action.kind === 'pause' ? action.message.code : action.kind;
  };
  expect([meaning('manifest'), meaning('bundle')]).toEqual([manifest, bundle]);
});
