import { expect, test } from 'vitest';
import { MAX_OUTPUT_BYTES, runCommand } from './run-program.ts';

const shell = (script: string, timeoutMs?: number) => runCommand('/bin/sh', ['-c', script], timeoutMs);
const ended = { code: null, signal: null, stdout: '', stderr: '', timedOut: false, error: null };

test('a command answers its output and how it ended', async () => {
  expect(await shell('echo 무선; echo oops >&2; exit 3')).toEqual({
    ...ended,
    code: 3,
    stdout: '무선\n',
    stderr: 'oops\n',
  });
  expect(await shell('kill -9 $$')).toEqual({ ...ended, signal: 'SIGKILL' });
  // Standard input is closed: a program that reads it ends at once.
  expect(await shell('cat', 5_000)).toEqual({ ...ended, code: 0 });
});

test('a command that ignores its end is ended at the time limit, with what it had printed', async () => {
  const result = await shell("trap '' TERM INT; echo begun; while :; do sleep 0.05; done", 500);
  expect(result).toMatchObject({ code: null, stdout: 'begun\n', timedOut: true, error: null });
});

test('a command that cannot start or prints too much tells why', async () => {
  expect(await runCommand('/nowhere/dumpcap', ['-D'])).toEqual({
    ...ended,
    error: 'spawn /nowhere/dumpcap ENOENT',
  });
  expect((await runCommand('/bin/echo', ['a\0b'])).error).toContain('null bytes');
  const flood = await shell(`head -c ${MAX_OUTPUT_BYTES + 1} /dev/zero`);
  expect(flood).toMatchObject({ code: null, timedOut: false, error: expect.stringContaining('maxBuffer') });
  expect(flood.stdout).toHaveLength(MAX_OUTPUT_BYTES);
});
