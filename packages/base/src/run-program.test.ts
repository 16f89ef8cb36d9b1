import { expect, test } from 'vitest';
import { MAX_OUTPUT_BYTES, runCommand } from './run-program.ts';

const run = (script: string, timeoutMs?: number) => runCommand(process.execPath, ['-e', script], timeoutMs);
const ended = { code: null, signal: null, stdout: '', stderr: '', timedOut: false, error: null };

test('a command answers its output and how it ended', async () => {
  expect(await run("console.log('무선'); console.error('oops'); process.exitCode = 3")).toEqual({
    ...ended,
    code: 3,
    stdout: '무선\n',
    stderr: 'oops\n',
  });
  const killed = process.platform === 'win32' ? { code: 1 } : { signal: 'SIGKILL' };
  expect(await run("process.kill(process.pid, 'SIGKILL')")).toEqual({ ...ended, ...killed });
  // Standard input is closed: a program that reads it ends at once.
  expect(await run('process.stdin.resume()')).toEqual({ ...ended, code: 0 });
});

test('a command that ignores its end is ended at the time limit, with what it had printed', async () => {
  const result = await run(
    "process.on('SIGTERM', () => {}).on('SIGINT', () => {}); console.log('begun'); setInterval(() => {}, 1000)",
    2_000,
  );
  expect(result).toMatchObject({ code: null, stdout: 'begun\n', timedOut: true, error: null });
});

test('a command that cannot start or prints too much tells why', async () => {
  expect(await runCommand('/nowhere/dumpcap', ['-D'])).toEqual({
    ...ended,
    error: 'spawn /nowhere/dumpcap ENOENT',
  });
  expect((await run('a\0b')).error).toContain('null bytes');
  const flood = await run(`process.stdout.write(Buffer.alloc(${MAX_OUTPUT_BYTES + 1}))`);
  expect(flood).toMatchObject({ code: null, timedOut: false, error: expect.stringContaining('maxBuffer') });
  expect(flood.stdout).toHaveLength(MAX_OUTPUT_BYTES);
});
