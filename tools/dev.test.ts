/*
 * Starts dev.ts as a child process on an empty data directory, sends it SIGTERM once the database
 * file exists, and expects it to end by itself with code 0.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { needsBrowser, windowsCannot } from '../test/this-computer.ts';

test('the application is closed in good order before a signal ends the page server', async () => {
  needsBrowser();
  windowsCannot('send a signal that a program hears');
  const dataDir = mkdtempSync(join(tmpdir(), 'orvane-dev-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 }));
  const args = [join(import.meta.dirname, 'dev.ts'), '--smoke', `--data-dir=${dataDir}`];
  const child = spawn(process.execPath, args, { stdio: 'ignore' });
  onTestFinished(() => void child.kill('SIGKILL'));
  // The listener is added before the signal is sent, so that a quick exit is not missed. A process
  // killed by the signal would give `[null, 'SIGTERM']`.
  const exit = once(child, 'exit');
  await vi.waitFor(() => expect(existsSync(join(dataDir, 'orvane.sqlite'))).toBe(true), 20_000);
  child.kill('SIGTERM');
  expect(await exit).toEqual([0, null]);
});
