import { expect, test } from 'vitest';
import { IntakeClient } from './intake-client.ts';

test('a run that has ended does not wait for its turn to announce a bundle', {
  // Less than the minute in which the client announces only three bundles.
  timeout: 20_000,
}, async () => {
  const now = new Date();
  const options = { origin: 'http://127.0.0.1:9', sharing: () => true, log: () => {}, now: () => now };
  const client = new IntakeClient(options);
  const announce = (signal: AbortSignal) => client.postManifest(new Uint8Array(1), 'a'.repeat(64), signal);
  for (let post = 1; post <= 3; post++) {
    expect(await announce(new AbortController().signal)).toMatchObject({ kind: 'failed' });
  }
  await expect(announce(AbortSignal.abort())).rejects.toThrow('aborted');
});
