import type { Settings } from '@orvane/shared';
import { expect, it } from 'vitest';
import type { AppWindow } from '../shell/shell.ts';
import { askFirstStart } from './first-start.ts';

it('a closed question is not asked again, but one that went away with its window is', async () => {
  const settings = new Map<string, string>();
  const store = {
    getSetting: (key: string) => settings.get(key) ?? null,
    setSetting: (key: string, value: string) => void settings.set(key, value),
  };
  let isGone = true;
  let asked = 0;
  const window = {
    async ask({ cancel }: { cancel: number }) {
      asked += 1;
      return cancel;
    },
    page: {
      async evaluate() {
        if (isGone) throw new Error('the browser has ended');
      },
    },
  } as unknown as AppWindow;
  const start = () => askFirstStart({ store, window, save: async () => ({}) as Settings });
  await start();
  isGone = false;
  await start();
  await start();
  expect(asked).toBe(2);
});
