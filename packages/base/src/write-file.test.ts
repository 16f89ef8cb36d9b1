import { linkSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { expectPrivate } from '../../../test/this-computer.ts';
import { renameRetrying, writeFileAtomic } from './write-file.ts';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'write-'));
});
afterEach(() => rmSync(dir, { recursive: true }));

test('a file is replaced whole, and for its owner alone', () => {
  const path = join(dir, 'slice');
  writeFileSync(path, 'a longer text that stood here before');
  writeFileAtomic(path, Buffer.from('new'));
  expect(readFileSync(path, 'utf8')).toBe('new');
  expectPrivate(path);
  expect(readdirSync(dir)).toEqual(['slice']);
});

test('what somebody linked to the name of the unfinished file stays as it is', () => {
  const path = join(dir, 'slice');
  const other = join(dir, 'other');
  writeFileSync(other, 'precious');
  linkSync(other, `${path}.tmp`);
  writeFileAtomic(path, Buffer.from('new'));
  expect([path, other].map((file) => readFileSync(file, 'utf8'))).toEqual(['new', 'precious']);
});

test('a write that fails leaves nothing new, and what stands at the path stays', () => {
  const log = vi.fn();
  const missing = join(dir, 'missing/slice');
  expect(() => writeFileAtomic(missing, Buffer.from('new'), 'linux', log)).toThrow('ENOENT');
  expect(log).not.toHaveBeenCalled();

  // No file can be renamed to the name of a folder, nor written over it.
  const folder = join(dir, 'folder');
  mkdirSync(folder);
  expect(() => writeFileAtomic(folder, Buffer.from('new'), 'linux', log)).toThrow('EEXIST');
  const error = process.platform === 'win32' ? 'EPERM' : 'EISDIR';
  expect(log.mock.calls).toEqual([
    ['warn', 'evidence.rename-failed', { file: 'folder.tmp', error, fallback: 'direct write' }],
  ]);
  expect(readdirSync(dir)).toEqual(['folder']);
});

test.each<[string, NodeJS.Platform, string[], number[], string]>([
  ['waits for a busy file on Windows', 'win32', ['EBUSY', 'EPERM', 'EACCES'], [10, 20, 40], 'done'],
  ['gives up in the end', 'win32', Array(7).fill('EBUSY'), [10, 20, 40, 80, 100], 'EBUSY'],
  ['does not wait for anything else', 'win32', ['ENOSPC'], [], 'ENOSPC'],
  ['does not wait elsewhere', 'linux', ['EBUSY'], [], 'EBUSY'],
])('a rename %s', (_, platform, failures, waits, end) => {
  const codes = failures.values();
  const rename = vi.fn(() => {
    const { value: code } = codes.next();
    if (code !== undefined) throw Object.assign(new Error(code), { code });
  });
  const waited: number[] = [];
  const attempt = () => {
    renameRetrying('a', 'b', platform, rename, (ms) => waited.push(ms));
    return 'done';
  };
  if (end === 'done') expect(attempt()).toBe(end);
  else expect(attempt).toThrow(end);
  expect(waited).toEqual(waits);
  expect(rename).toHaveBeenCalledTimes(waits.length + 1);
});
