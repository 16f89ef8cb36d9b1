/*
 * Runs chooseSavePath on real temporary folders, with a scripted box in place of the window. The
 * box records each step it is shown and answers with a prepared choice; null ends the loop. The
 * recorded steps then tell which folders, files, names and problems the player would have seen.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { windowsCannot } from '../../../test/this-computer.ts';
import type { SaveChoice, SaveStep } from '../../window/window-calls.ts';
import { chooseSavePath } from './save-path.ts';

const IS_WINDOWS = process.platform === 'win32';
const words = {
  name: 'Name',
  save: 'Save',
  cancel: 'Cancel',
  replace: 'Replace',
  exists: (name: string) => name,
  characters: (characters: string) => `none of ${characters}`,
};

test('a file is offered to be replaced also where the system calls it a link', async () => {
  windowsCannot('make a link without an administrator');
  const start = mkdtempSync(join(tmpdir(), 'orvane-save-'));
  onTestFinished(() => rmSync(start, { recursive: true }));
  writeFileSync(join(start, 'data'), '{}');
  // One link leads to a file, one to nothing and one to a folder. Only the first and last may be
  // listed, each under the link's own name.
  for (const [to, name] of [
    ['data', 'synced.json'],
    ['gone', 'lost.json'],
    ['.', 'folder'],
  ] as const)
    symlinkSync(to, join(start, name));
  const steps: SaveStep[] = [];
  const show = async (step: SaveStep) => {
    steps.push(step);
    return null;
  };
  await chooseSavePath(
    { show, ask: async () => 0 },
    { title: 'Save', kind: 'All', name: 'all.json', words },
    start,
  );
  expect(steps).toMatchObject([{ files: ['synced.json'], folders: ['folder'] }]);
});

test('a place to save can be on any drive, under any name that the system takes', async () => {
  const start = mkdtempSync(join(tmpdir(), 'orvane-save-'));
  onTestFinished(() => rmSync(start, { recursive: true }));
  mkdirSync(join(start, '문서'));
  // The second name is refused on Windows, where the third is then used; elsewhere it is accepted
  // and the third stays unused. The box reads this variable at each call, so a new list assigned
  // later takes effect.
  let choices: SaveChoice[] = [
    { folder: '문서', name: 'typed' },
    { name: 'is it: this*?' },
    { name: 'this' },
  ];
  const steps: SaveStep[] = [];
  const box = {
    show: async (step: SaveStep) => {
      steps.push(step);
      return choices.shift() ?? null;
    },
    ask: async () => 0,
  };
  const choose = () => chooseSavePath(box, { title: 'Save', kind: 'All', name: 'all.json', words }, start);
  const own = join(start, '문서');
  expect(await choose()).toBe(join(own, IS_WINDOWS ? 'this.json' : 'is it: this*?.json'));
  // Opening a folder must keep the name typed so far.
  expect(steps[1]).toMatchObject({ folder: own, name: 'typed' });
  if (IS_WINDOWS) expect(steps[2]!.problem).toBe('none of < > : " | ? *');

  const drives = steps[0]!.folders.filter((name) => name !== '문서');
  expect(drives.every((name) => /^[A-Z]:$/.test(name) && !start.startsWith(name))).toBe(true);
  // Elsewhere the list is empty, which also satisfies the check of every name above. On Windows a
  // second drive has to be there.
  expect(drives.length > 0).toBe(IS_WINDOWS);
  const [other = '..'] = drives;
  // Without drives, ".." is opened instead and must lead to the parent. The list then runs out, so
  // the next step is answered with null and nothing is chosen.
  choices = [{ folder: other, name: '' }];
  expect(await choose()).toBeNull();
  expect(steps.at(-1)!.folder).toBe(IS_WINDOWS ? `${other}\\` : parse(start).dir);
});
