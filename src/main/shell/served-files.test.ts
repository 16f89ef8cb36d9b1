/*
 * Checks both ways of serving the page: from a folder, with real files and links, and from a
 * development server, with a real HTTP server on this computer. Refusals show as null, and the
 * requests that the server records prove what was asked of it.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import { serveAddress } from './served-address.ts';
import { serveFolder } from './served-folder.ts';

test('files of a known kind are served, and nothing outside the folder', async () => {
  const top = mkdtempSync(join(tmpdir(), 'orvane-files-'));
  mkdirSync(join(top, 'page', 'a b'), { recursive: true });
  // Each file holds its own path, so a body tells which file was read.
  for (const file of ['secret.json', 'page/index.html', 'page/a b/é.svg', 'page/key'])
    writeFileSync(join(top, file), file);
  const serve = serveFolder(join(top, 'page'));
  expect(await serve('/')).toEqual({ type: 'text/html', body: Buffer.from('page/index.html') });
  // The type comes from ".svg", as the query with its ".js" is cut off first; the escapes are
  // decoded only for the file's path.
  expect(await serve('/a%20b/%C3%A9.svg?t=1.js')).toMatchObject({ type: 'image/svg+xml' });
  // In turn: no ending, no such file, an escape that is not valid UTF-8, two ways up to a file
  // that does exist, and a null byte, which no path may hold.
  for (const path of ['/key', '/none.js', '/%E0.js', '/../secret.json', '/%2e%2e%2fsecret.json', '/%00.js'])
    expect(await serve(path), path).toBeNull();
  rmSync(top, { recursive: true });
});

test('a link leads to nothing outside the folder', async () => {
  windowsCannot('make a link without an administrator');
  const top = mkdtempSync(join(tmpdir(), 'orvane-files-'));
  mkdirSync(join(top, 'page'));
  writeFileSync(join(top, 'secret.json'), '{}');
  // The link's name and ending are acceptable; it is refused because its resolved target lies
  // outside the folder.
  symlinkSync(join(top, 'secret.json'), join(top, 'page', 'link.json'));
  expect(await serveFolder(join(top, 'page'))('/link.json')).toBeNull();
  rmSync(top, { recursive: true });
});

test('a development server of this computer is asked with the whole path, and no other computer is', async () => {
  const asked: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url);
    if (request.url === '/away') response.writeHead(302, { location: '/' }).end();
    else response.writeHead(200, { 'content-type': 'text/css; charset=utf-8' }).end('a {}');
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const serve = serveAddress(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)!;
  expect(await serve('/app.css?t=5')).toEqual({ type: 'text/css', body: new TextEncoder().encode('a {}') });
  await serve('//elsewhere.invalid/');
  await expect(serve('/away')).rejects.toThrow('fetch failed');
  // No "/" follows "/away": the redirect was rejected, not followed.
  expect(asked).toEqual(['/app.css?t=5', '//elsewhere.invalid/', '/away']);
  for (const address of [
    'http://example.org/',
    'http://127.0.0.1.example.org/',
    'file:///etc/passwd',
    'page',
  ])
    expect(serveAddress(address), address).toBeNull();
  server.close();
});
