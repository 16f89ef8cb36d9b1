import type { Settings, SettingsPatch } from '@orvane/shared';
import { expect, it } from 'vitest';
import type { AppWindow, Question } from '../shell/shell.ts';
import { askFirstStart } from './first-start.ts';

const EVERYTHING = { network: true, sharing: true };

/** A player who answers each question with one of these, and closes it when they run out. */
function player(...answers: number[]) {
  const settings = new Map<string, string>();
  const store = {
    getSetting: (key: string) => settings.get(key) ?? null,
    setSetting: (key: string, value: string) => void settings.set(key, value),
  };
  const saved: SettingsPatch = {};
  const asked: string[] = [];
  const surroundings = { isGone: false };
  const window = {
    async ask({ message, cancel }: Question) {
      asked.push([message].flat().map((part) => (typeof part === 'string' ? part : part.text))[0]!);
      return answers.shift() ?? cancel;
    },
    page: {
      async evaluate() {
        if (surroundings.isGone) throw new Error('the browser has ended');
      },
    },
  } as unknown as AppWindow;
  const save = async (patch: SettingsPatch) => Object.assign(saved, patch) as Settings;
  return {
    settings,
    saved,
    surroundings,
    async start(isOffered = EVERYTHING) {
      asked.length = 0;
      await askFirstStart({ store, window, isOffered, save });
      return [...asked];
    },
  };
}

const NETWORK = expect.stringMatching(/^May Orvane keep itself/);
const REGION = 'Where do you live?';

it('a closed question is not asked again, but one that went away with its window is', async () => {
  const { start, surroundings } = player();
  surroundings.isGone = true;
  expect(await start()).toEqual([NETWORK]);
  surroundings.isGone = false;
  expect(await start()).toEqual([NETWORK]);
  expect(await start()).toEqual([]);
});

it('each question comes with the first start that can act on its answer', async () => {
  const { start, saved } = player(0, 4, 0, 0);
  expect(await start({ network: false, sharing: false })).toEqual([]);
  expect(await start({ network: true, sharing: false })).toEqual([NETWORK]);
  expect(saved).toEqual({ checkUpdatesOnLaunch: true, checkCatalogOnLaunch: true });
  expect(await start()).toEqual([REGION, expect.stringContaining('16 or older'), expect.any(String)]);
  expect(saved).toMatchObject({ playRegion: 'other', ageConfirmed: true, shareMatches: true });
  expect(await start()).toEqual([]);
});

it.each([
  ['too young', [1, 4, 1], { ageConfirmed: false, shareMatches: false }],
  ['old enough, but closing the question', [1, 4, 0], { ageConfirmed: true, shareMatches: false }],
])('a no turns off what was shared before: %s', async (_, answers, expected) => {
  const { start, saved } = player(...answers);
  Object.assign(saved, { playRegion: 'other', ageConfirmed: true, shareMatches: true });
  await start();
  expect(saved).toEqual({ playRegion: 'other', ...expected });
});
