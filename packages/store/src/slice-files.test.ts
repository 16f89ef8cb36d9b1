import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import { matchOfSliceName, readSlice } from './slice-files.ts';

test.each([
  ['7707714325465382011.pcapng', '7707714325465382011'],
  ['77-2.pcapng', '77'],
  ['unidentified-ba7816bf8f01cfea.pcapng', null],
  ['unidentified-ba7816bf8f01cfea-3.pcapng', null],
  ['unidentified-evening.pcapng', undefined],
  ['0.pcapng', undefined],
  ['9223372036854775808.pcapng', undefined],
  ['2026-11-18.pcapng.bak', undefined],
  ['evening 77.pcapng', undefined],
])('%s is the slice of %s', (name, matchId) => {
  expect(matchOfSliceName(name)).toBe(matchId);
});

test('only regular files of a plausible size are read', () => {
  windowsCannot('keep a pipe in a folder');
  const folder = mkdtempSync(join(tmpdir(), 'slices-'));
  const path = (name: string) => join(folder, name);
  writeFileSync(path('slice'), 'slice');
  expect(readSlice(path('slice')).toString()).toBe('slice');
  execFileSync('mkfifo', [path('pipe')]);
  symlinkSync('/dev/zero', path('endless'));
  symlinkSync(path('slice'), path('link'));
  mkdirSync(path('folder'));
  writeFileSync(path('huge'), '');
  truncateSync(path('huge'), 2 ** 30);
  for (const name of ['pipe', 'endless', 'link', 'folder'])
    expect(() => readSlice(path(name))).toThrow('it is not a regular file');
  expect(() => readSlice(path('huge'))).toThrow('it is too large for a slice (1073741824 bytes)');
  expect(() => readSlice(path('gone'))).toThrow('ENOENT');
  rmSync(folder, { recursive: true });
});
