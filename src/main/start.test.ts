/*
 * Runs `start` against a stub shell that hands out prepared claims in turn, so the claims used up
 * show how often it asked.
 */
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import type { InstanceClaim, Shell } from './shell/shell.ts';
import { start } from './start.ts';

test('a launch waits for one that is about to leave the data directory, and for no other', async () => {
  const second = (isLeaving: boolean): InstanceClaim => ({ state: 'second', isLeaving, summon() {} });
  const claims: InstanceClaim[] = [second(true), second(true), { state: 'refused', problem: 'mine' }];
  const boxes: string[] = [];
  const shell = {
    systemLanguages: () => [],
    claimInstance: () => claims.shift()!,
    async showErrorBox(_title, content) {
      boxes.push(content);
      return true;
    },
  } satisfies Partial<Shell> as unknown as Shell;
  const launch = { args: [`--data-dir=${tmpdir()}`], shell, packaged: true, page: () => null };
  // Both leaving instances are waited out, and the third claim's refusal ends in an error box and
  // exit code 1.
  expect([await start(launch), boxes]).toEqual([1, [expect.stringContaining('mine')]]);

  // The first claim ends the launch with 0, so the second must still be in the list.
  claims.push(second(false), second(true));
  expect([await start(launch), claims.length]).toEqual([0, 1]);
});
