// The table of rooms in ARCHITECTURE.md, played through: the linter refuses every import that goes up.
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, expect, test } from 'vitest';

const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..');
const FOLDER = `lint-probe-${process.pid}`;

/** Each line: the importing room, what it imports, and whether the linter lets it pass. */
const CASES: [room: string, source: string, allowed: boolean][] = [
  ['shared', '@orvane/capture', false],
  ['shared', 'node:fs', false],
  ['packages/capture', '@orvane/shared', false],
  ['packages/capture', '@orvane/engine', false],
  ['packages/capture', '../../engine/index.ts', false],
  ['packages/engine', '@orvane/capture', true],
  ['packages/engine', '@orvane/store', false],
  ['packages/store', '@orvane/engine', true],
  ['packages/store', '@orvane/catalog', false],
  ['packages/store', '../../../src/main/main.ts', false],
  ['packages/catalog', '@orvane/store/types', true],
  ['packages/catalog', '@orvane/store', false],
  ['packages/stats', '@orvane/engine', false],
  ['packages/stats', '../../../tools/import.ts', false],
  ['src/main', '@orvane/store', true],
  ['src/main', '../../page/main.ts', false],
  ['src/page', '@orvane/shared', true],
  ['src/page', '@orvane/store', false],
  ['src/page', 'node:fs', false],
  ['src/bridge', '../../main/main.ts', false],
];

const rooms = [...new Set(CASES.map(([room]) => room))];
afterAll(() => {
  for (const room of rooms) rmSync(join(ROOT, room, FOLDER), { recursive: true, force: true });
});

test('a room imports only what lies below it', () => {
  for (const room of rooms) mkdirSync(join(ROOT, room, FOLDER), { recursive: true });
  CASES.forEach(([room, source], i) => {
    writeFileSync(
      join(ROOT, room, FOLDER, `case-${i}.ts`),
      `import { X } from '${source}';\n\nexport const Y = X;\n`,
    );
  });
  const biome = join(ROOT, 'node_modules/@biomejs/biome/bin/biome');
  const folders = rooms.map((room) => join(room, FOLDER));
  let report = '';
  try {
    execFileSync(
      process.execPath,
      [biome, 'lint', '--reporter=github', '--max-diagnostics=200', ...folders],
      {
        cwd: ROOT,
        stdio: 'pipe',
      },
    );
  } catch (error) {
    report = String((error as { stdout: Buffer }).stdout);
  }
  const refused = CASES.map((_, i) => report.includes(`case-${i}.ts`));
  expect(refused).toEqual(CASES.map(([, , allowed]) => !allowed));
});
