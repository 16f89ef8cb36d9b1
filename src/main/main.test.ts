/*
 * Runs main.ts in a child process with `--smoke`, against a small HTTP server inside the test. The
 * server's address and a temporary settings folder reach the child through its environment. The
 * exit code, the list of requested URLs and the state of that folder then show what the run did.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { needsBrowser } from '../../test/this-computer.ts';

const MAIN = fileURLToPath(new URL('./main.ts', import.meta.url));

test('a smoke run takes the page from the development server that is named, and leaves the record of the player alone', async () => {
  needsBrowser();
  const ofPlayer = mkdtempSync(join(tmpdir(), 'orvane-development-'));
  onTestFinished(() => rmSync(ofPlayer, { recursive: true, force: true, maxRetries: 5 }));
  // The keys are whole request URLs with their query: a request for `/page.js` alone would get an
  // empty text and would not match `asked` either.
  const files: Record<string, [type: string, body: string]> = {
    '/': ['text/html', '<!doctype html><script src="/page.js?t=5"></script>'],
    '/page.js?t=5': ['text/javascript', 'orvane.app.rendererReady()'],
  };
  const asked: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    const [type, body] = files[url] ?? ['text/plain', ''];
    response.writeHead(200, { 'content-type': type }).end(body);
  });
  // With port 0 the system picks a free port, which `address()` can tell once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const env = {
    ...process.env,
    XDG_CONFIG_HOME: ofPlayer,
    APPDATA: ofPlayer,
    ORVANE_PAGE: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  };
  const child = spawn(process.execPath, [MAIN, '--smoke'], { stdio: 'ignore', env });
  onTestFinished(() => void child.kill('SIGKILL'));
  // `exit` gives the code and the signal; null means that no signal ended the child.
  expect(await once(child, 'exit')).toEqual([0, null]);
  expect(asked).toEqual(Object.keys(files));
  expect(existsSync(join(ofPlayer, 'Orvane'))).toBe(false);
});
