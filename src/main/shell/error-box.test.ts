import { expect, test } from 'vitest';
import { showInBrowser, systemBoxes } from './error-box.ts';
import { findBrowsers, isFile } from './find-browser.ts';
import { thisUser } from './user-system.ts';
import { openWindow } from './window.ts';

test('a message before there is a window is shown until it is read', async () => {
  const programs = findBrowsers({ ...thisUser, isFile }, null);
  const shown: unknown[] = [];
  const read: typeof openWindow = async (options, found) => {
    const window = await openWindow({ ...options, hidden: true }, found);
    const ask = window.ask.bind(window);
    window.ask = async (question) => {
      const answer = ask(question);
      const seen = '[document.documentElement.lang, document.querySelector("dialog").innerText]';
      const { tab } = window.life;
      const evaluate = { expression: seen, returnByValue: true } as Parameters<
        typeof tab.call<'Runtime.evaluate'>
      >[1];
      shown.push((await tab.call('Runtime.evaluate', evaluate)).result.value);
      await window.page.press('Escape');
      return answer;
    };
    return window;
  };
  const message = {
    title: 'Orvane could not start',
    content: '디스크가 꽉 찼습니다.\n공간을 비우세요.',
    language: 'ko',
  };
  expect(await showInBrowser(programs, message, read)).toBe(true);
  expect(shown).toEqual([['ko', expect.stringContaining(message.content)]]);
  expect(await showInBrowser([], message)).toBe(false);
  expect(await showInBrowser(['/gone'], message)).toBe(false);
});

test.each(['win32', 'darwin'])('on %s no text of a message is part of a script', (platform) => {
  const content = '"; rm -rf / #$(x)`y`';
  for (const { args } of systemBoxes(platform, 'Title', content)) {
    const scripts = args.filter((_arg, index) => ['-e', '-Command'].includes(args[index - 1] ?? ''));
    expect(scripts.length).toBeGreaterThan(0);
    expect(scripts.join()).not.toContain(content);
  }
});
