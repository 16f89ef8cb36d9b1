import { expect, test } from 'vitest';
import { askInBrowser, systemBoxes } from './error-box.ts';
import { findBrowsers, isFile } from './find-browser.ts';
import { thisUser } from './user-system.ts';
import { openWindow } from './window.ts';

test('a message before there is a window is shown until it is read', async () => {
  const programs = findBrowsers({ ...thisUser, isFile }, null);
  let shown = '';
  const read: typeof openWindow = async (options, found) => {
    const window = await openWindow({ ...options, hidden: true }, found);
    const ask = window.ask.bind(window);
    window.ask = async (question) => {
      shown = String(question.message);
      const answer = ask(question);
      await window.life.call('focusPage');
      await window.page.press('Escape');
      return answer;
    };
    return window;
  };
  const message = 'The disk is full.';
  const question = {
    title: 'Orvane could not start',
    message,
    buttons: ['OK', 'Cancel'],
    default: 0,
    cancel: 1,
  };
  expect(await askInBrowser(programs, question, undefined, read)).toBe(1);
  expect(shown).toBe(message);
  const end = new AbortController();
  const takenBack: typeof openWindow = async (options, found) => {
    setTimeout(() => end.abort(), 200);
    return openWindow({ ...options, hidden: true }, found);
  };
  expect(await askInBrowser(programs, question, end.signal, takenBack)).toBe(null);
  expect(await askInBrowser([], question)).toBe(null);
  expect(await askInBrowser(['/gone'], question)).toBe(null);
});

test.each(['win32', 'darwin'])('on %s no text of a message is part of a script', (platform) => {
  const content = '"; rm -rf / #$(x)`y`';
  for (const { args } of systemBoxes(platform, 'Title', content)) {
    const scripts = args.filter((_arg, index) => ['-e', '-Command'].includes(args[index - 1] ?? ''));
    expect(scripts.length).toBeGreaterThan(0);
    expect(scripts.join()).not.toContain(content);
  }
});
