import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BROWSERS, needsBrowser, windowsCannot } from '../../../test/this-computer.ts';
import { askInBrowser, showErrorBox, systemBoxes } from './error-box.ts';
import { openWindow } from './window.ts';

test('a message before there is a window is shown until it is read, and leaves nothing behind', async () => {
  needsBrowser();
  const shown: unknown[] = [];
  const folders: string[] = [];
  const read: typeof openWindow = async (options, found) => {
    const window = await openWindow({ ...options, hidden: true }, found);
    folders.push(options.profile, ...readdirSync(options.profile).map((name) => join(options.profile, name)));
    const ask = window.ask.bind(window);
    window.ask = async (question) => {
      const answer = ask(question);
      const seen = '[document.documentElement.lang, document.querySelector("dialog").innerText]';
      const evaluate = { expression: seen, returnByValue: true };
      shown.push((await window.session.tab.call('Runtime.evaluate', evaluate)).result.value);
      await window.page.press('Escape');
      return answer;
    };
    return window;
  };
  const message = '디스크가 꽉 찼습니다.\n공간을 비우세요.';
  const question = {
    title: 'Orvane could not start',
    message,
    buttons: ['OK', 'Cancel'],
    default: 0,
    cancel: 1,
  };
  expect(await askInBrowser(BROWSERS, question, 'ko', undefined, read)).toBe(1);
  expect(shown).toEqual([['ko', expect.stringContaining(message)]]);
  // The message's folder, and in it the browser's: one among the user's caches would be left behind.
  expect([folders.length, folders.filter((folder) => existsSync(folder))]).toEqual([2, []]);
  const end = new AbortController();
  const takenBack: typeof openWindow = async (options, found) => {
    setTimeout(() => end.abort(), 200);
    return openWindow({ ...options, hidden: true }, found);
  };
  expect(await askInBrowser(BROWSERS, question, 'ko', end.signal, takenBack)).toBe(null);
  expect(await askInBrowser([], question, 'ko')).toBe(null);
  expect(await askInBrowser(['/gone'], question, 'ko')).toBe(null);
});

test('without a browser, a message that was closed is not shown again by the next program', async () => {
  windowsCannot('start a script as a program');
  const folder = mkdtempSync(join(tmpdir(), 'orvane-programs-'));
  const shown = join(folder, 'shown');
  for (const name of ['zenity', 'xmessage', 'osascript'])
    writeFileSync(join(folder, name), `#!/bin/sh\necho ${name} >> ${shown}\nexit 1\n`, { mode: 0o755 });
  vi.stubEnv('PATH', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  await showErrorBox([], { title: 'Orvane', content: 'No browser', language: 'en' });
  expect(readFileSync(shown, 'utf8')).toMatch(/^\w+\n$/);
});

test.each(['win32', 'darwin'])('on %s no text of a message is part of a script', (platform) => {
  const content = '"; rm -rf / #$(x)`y`';
  for (const { args } of systemBoxes(platform, 'Title', content)) {
    const scripts = args.filter((_arg, index) => ['-e', '-Command'].includes(args[index - 1] ?? ''));
    expect(scripts.length).toBeGreaterThan(0);
    expect(scripts.join()).not.toContain(content);
  }
});
