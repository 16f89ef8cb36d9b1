import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BROWSERS, needsBrowser } from '../../../test/this-computer.ts';
import { openWindow } from './window.ts';

/** What the browser had not done yet when it was asked for the window's document. */
const undone: string[] = [];

vi.mock('./tab.ts', async (importOriginal) => {
  const original = await importOriginal<typeof import('./tab.ts')>();
  const attachTab: typeof original.attachTab = async (pipe) => {
    const tab = await original.attachTab(pipe);
    const waiting = new Set<string>();
    const call: typeof tab.call = async (method, params) => {
      if (method === 'Page.navigate') undone.push(...waiting);
      waiting.add(method);
      return tab.call(method, params).finally(() => waiting.delete(method));
    };
    return { ...tab, call };
  };
  return { ...original, attachTab };
});

// A busy browser would else begin the document without the channel to this process, and no window would ever open.
test('the document of the window is asked for when all that it needs is there', async () => {
  needsBrowser();
  const folder = mkdtempSync(join(tmpdir(), 'orvane-slow-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const options = {
    title: 'Slow',
    width: 400,
    height: 300,
    profile: folder,
    hidden: true,
    page: null,
    assets: () => null,
    answer: () => Promise.reject(new Error('Nothing is asked')),
    onConsoleError: () => undefined,
    onFailure: () => undefined,
  };
  const window = await openWindow(options, BROWSERS);
  await window.close();
  expect(undone).toEqual([]);
});
