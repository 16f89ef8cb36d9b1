import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { serveFolder } from './folder-files.ts';

test('files of a known kind are served, and nothing outside the folder', async () => {
  const top = mkdtempSync(join(tmpdir(), 'orvane-files-'));
  mkdirSync(join(top, 'page', 'a b'), { recursive: true });
  for (const file of ['secret.json', 'page/index.html', 'page/a b/é.svg', 'page/key'])
    writeFileSync(join(top, file), file);
  symlinkSync(join(top, 'secret.json'), join(top, 'page', 'link.json'));
  const serve = serveFolder(join(top, 'page'));
  expect(await serve('/')).toEqual({ type: 'text/html', body: Buffer.from('page/index.html') });
  expect(await serve('/a%20b/%C3%A9.svg')).toMatchObject({ type: 'image/svg+xml' });
  for (const path of [
    '/key',
    '/none.js',
    '/%E0.js',
    '/../secret.json',
    '/%2e%2e%2fsecret.json',
    '/link.json',
    '/%00.js',
  ])
    expect(await serve(path), path).toBeNull();
  rmSync(top, { recursive: true });
});
