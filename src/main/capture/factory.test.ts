/*
 * Pins the contract of both capture factories and the one-line wording of failures. The offline
 * factory is asked for everything it offers, and the real one is built with a single replacement
 * so that its other members stay real. No test here starts the capture program.
 */
import { expect, test } from 'vitest';
import { CaptureError, captureText, describeExit } from './errors.ts';
import { createCaptureFactory, createOfflineCaptureFactory, OFFLINE_CAPTURE_SENTENCE } from './factory.ts';
import type { ExitInfo } from './types.ts';

test('the offline factory starts nothing and says why', async () => {
  const factory = createOfflineCaptureFactory();
  expect(await factory.discover()).toBeNull();
  expect(await factory.defaultRouteHint()).toBeNull();
  expect(await factory.preflight()).toMatchObject({
    ok: false,
    checks: [{ id: 'dumpcap', detail: 'not looked for', message: OFFLINE_CAPTURE_SENTENCE, advice: null }],
    failures: [OFFLINE_CAPTURE_SENTENCE],
  });
  // An async member refuses by rejecting, while the next two throw during the call itself and so
  // have to be wrapped in a function.
  await expect(factory.listInterfaces('/d')).rejects.toThrow(OFFLINE_CAPTURE_SENTENCE);
  expect(() => factory.createProbe('/d')).toThrow(OFFLINE_CAPTURE_SENTENCE);
  const spec = { dumpcapPath: '/d', interfaceId: 'en0', logPath: '/l' };
  expect(() => factory.createSupervisor(spec)).toThrow(OFFLINE_CAPTURE_SENTENCE);
});

test('the real factory takes replacements', async () => {
  const factory = createCaptureFactory({ defaultRouteHint: async () => 'en7' });
  expect(await factory.defaultRouteHint()).toBe('en7');
  const spec = { dumpcapPath: '/d', interfaceId: 'en0', logPath: '/l' };
  // The supervisor is real but not started, so its status only echoes the spec.
  expect(factory.createSupervisor(spec).status()).toMatchObject({ state: 'idle', ...spec });
});

test('an exit and a failure without words are told in one line', () => {
  const exit: ExitInfo = {
    code: 0,
    signal: null,
    error: null,
    failure: null,
    at: '2026-10-22T19:00:00.000Z',
    ranMs: 1,
    stderrTail: '',
  };
  expect(describeExit(exit)).toBe('code 0');
  expect(describeExit({ ...exit, code: null })).toBe('code unknown');
  // A signal outranks the code, and in the next case an error outranks both.
  expect(describeExit({ ...exit, code: null, signal: 'SIGKILL' })).toBe('signal SIGKILL');
  expect(describeExit({ ...exit, code: null, error: 'No child.' })).toBe('No child.');
  // Without a key there are no catalog words, so the plain message comes back.
  expect(captureText(new CaptureError('already-started', 'Too late.'))).toBe('Too late.');
  expect(captureText('odd')).toBe('odd');
});
