/*
 * Checks where files are kept and which languages are read on Windows, macOS and Linux, whichever
 * of them runs the tests. The lookups take the system as a parameter, so each table row builds a
 * made-up one and names the answer it expects. Only the two tests of the passing folder reach the
 * real disk, because that lookup asks the running system whether a folder may be written.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import {
  applicationData,
  cacheFolder,
  documentsFolder,
  passingFolder,
  systemLanguages,
  type UserSystem,
} from './user-system.ts';

const ended = { code: 0, signal: null, stdout: '', stderr: '', timedOut: false, error: null };
/**
 * `known` is spread last, so a row gives only what it is about. The home follows the platform,
 * since paths are joined with that platform's separator.
 */
const system = (platform: string, known: Partial<UserSystem> = {}): UserSystem => ({
  platform,
  env: {},
  home: platform === 'win32' ? 'C:\\Users\\p' : '/home/p',
  run: async () => ended,
  contents: () => '',
  isFile: () => false,
  ...known,
});
const printing = (stdout: string) => ({ run: async () => ({ ...ended, stdout }) });
/**
 * In the text between the two tags stand a backslash and a zero, not a NUL character:
 * `systemLanguages` splits at those two characters.
 */
const LANGUAGES = '\r\nHKEY_CURRENT_USER\\...\r\n    Languages    REG_MULTI_SZ    zh-Hant-TW\\0en-US\r\n\r\n';

test.each([
  [system('win32', { env: { APPDATA: 'D:\\Roaming' } }), 'D:\\Roaming'],
  [system('win32'), 'C:\\Users\\p\\AppData\\Roaming'],
  [system('darwin'), '/home/p/Library/Application Support'],
  [system('linux', { env: { XDG_CONFIG_HOME: '/conf' } }), '/conf'],
  [system('linux', { env: { XDG_CONFIG_HOME: '' } }), '/home/p/.config'],
])('application data: %#', (user, folder) => expect(applicationData(user)).toBe(folder));

test.each([
  [system('win32', { env: { LOCALAPPDATA: 'D:\\Local' } }), 'D:\\Local'],
  [system('darwin'), '/home/p/Library/Caches'],
  [system('linux', { env: { XDG_CACHE_HOME: '/cache' } }), '/cache'],
  [system('linux'), '/home/p/.cache'],
])('caches: %#', (user, folder) => expect(cacheFolder(user)).toBe(folder));

test('what is soon gone lies in memory where the system has a folder there', () => {
  const folder = import.meta.dirname;
  expect(passingFolder(system('linux', { env: { XDG_RUNTIME_DIR: folder } }))).toBe(folder);
  // A missing folder makes the check for write access throw, which counts as not writable.
  expect(passingFolder(system('linux', { env: { XDG_RUNTIME_DIR: join(folder, 'gone') } }))).toBe(tmpdir());
});

test('what is soon gone lies in no folder of somebody else', () => {
  windowsCannot('become another user');
  const folder = mkdtempSync(join(tmpdir(), 'orvane-memory-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Mode 0o500 lets the owner read and enter the folder, but not write in it.
  chmodSync(folder, 0o500);
  // Root may write everywhere, so the script runs as another user.
  const script = `
    import { passingFolder } from ${JSON.stringify(new URL('./user-system.ts', import.meta.url))};
    if (process.getuid() === 0) process.setuid(65534);
    console.log(passingFolder({ platform: 'linux', env: { XDG_RUNTIME_DIR: process.argv[1] } }));`;
  // With `-e` no script path takes a place in `process.argv`, so the folder is at index 1. The
  // static import is done before `setuid` runs.
  const args = ['--input-type=module', '-e', script, folder];
  expect(execFileSync(process.execPath, args, { encoding: 'utf8' }).trim()).toBe(tmpdir());
});

test.each([
  [system('win32', printing('D:\\문서\\Orvane\r\n')), 'D:\\문서\\Orvane'],
  [system('win32'), 'C:\\Users\\p\\Documents'],
  [system('darwin'), '/home/p/Documents'],
  [system('linux', { contents: () => 'XDG_X="y"\nXDG_DOCUMENTS_DIR="$HOME/문서"\n' }), '/home/p/문서'],
  [system('linux'), '/home/p/Documents'],
])('documents: %#', (user, folder) => expect(documentsFolder(user)).resolves.toBe(folder));

// Endings from the first dot or @ are cut off: `de_DE.UTF-8` gives `de_DE` and comes after the
// entries of LANGUAGE. LC_ALL hides LANG, and the locale C names no language.
test.each([
  [system('win32', printing(LANGUAGES)), ['zh-Hant-TW', 'en-US']],
  [system('darwin', printing('(\n    "ko-KR",\n    en\n)\n')), ['ko-KR', 'en']],
  [system('linux', { env: { LANGUAGE: 'ja:en_GB', LANG: 'de_DE.UTF-8' } }), ['ja', 'en_GB', 'de_DE']],
  [system('linux', { env: { LC_ALL: 'zh_TW.UTF-8@x', LANG: 'en_US.UTF-8' } }), ['zh_TW']],
  [system('linux', { env: { LANG: 'C.UTF-8' } }), []],
])('languages: %#', (user, languages) => expect(systemLanguages(user)).resolves.toEqual(languages));
