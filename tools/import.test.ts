import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, expect, test } from 'vitest';

const dataDir = mkdtempSync(join(tmpdir(), 'import-'));
afterAll(() => rmSync(dataDir, { recursive: true }));

function run(...args: string[]) {
  const script = fileURLToPath(new URL('import.ts', import.meta.url));
  const options = { encoding: 'utf8', env: { ...process.env, TZ: 'UTC' } } as const;
  return spawnSync(process.execPath, [script, `--data-dir=${dataDir}`, ...args], options);
}

test('the sample evening is told match by match, for people and for programs', () => {
  const first = run();
  expect(first.status).toBe(0);
  const [, , headline, own, other, outcome] = first.stdout.split('\n');
  expect(headline).toMatch(
    /^2026-11-18 20:30 {2}won {2}rating [\d,]+ → [\d,]+ \(\+\d+\) {2}against \w+ \([\d,]+\)$/,
  );
  expect(own).toMatch(/^ {2}You +\w+(, [\w ()]+){3}; without \w+/);
  expect(other).toMatch(/^ {2}\w+ +\w+(, [\w ()]+){3}; without \w+/);
  expect(outcome).toBe('  stored');

  const again = run('--json')
    .stdout.trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  const result = again.pop();
  expect(result.matches).toHaveLength(5);
  expect(again.map(({ matchId }) => ({ matchId, status: 'duplicate' }))).toEqual(result.matches);
});

test('a file that was not read whole makes the command fail', () => {
  const { status, stdout } = run(join(dataDir, 'missing.pcapng'));
  expect([status, stdout]).toEqual([1, expect.stringContaining('! The file could not be read: ENOENT')]);
  expect(run('--live=lo', 'and-a-file').status).toBe(2);
});
