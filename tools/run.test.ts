import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

const RUN = fileURLToPath(new URL('run.mjs', import.meta.url));

test.each([
  [['start', '--data-dir', '/record'], 'The window cannot be opened with "--data-dir".'],
  [['dev', '--fixtures'], 'The window cannot be opened with "--fixtures".'],
  [['strat'], 'There is no command "strat".'],
])('%j is refused, and told what there is instead', (args, refusal) => {
  const { status, stderr } = spawnSync(process.execPath, [RUN, ...args], { encoding: 'utf8' });
  expect([status, stderr.split('\n\n', 1)[0]]).toEqual([2, refusal]);
  expect(stderr).toContain('--data-dir=FOLDER');
});
