// The table of rooms in ARCHITECTURE.md, played through.
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { checkImports, findCircles, readRooms } from '../tools/check-rooms.ts';

/**
 * The path is resolved against this module's own URL, so the table is found whatever folder the
 * tests are started from. It is read once while the file loads, before either test runs.
 */
const rooms = readRooms(readFileSync(new URL('../ARCHITECTURE.md', import.meta.url), 'utf8'));

// A row holds the importing file, its source and whether that is allowed. Pairs of rows show what
// decides: from packages/stats a type import of the store passes and a value import does not. The
// last two rows import nothing, so they are refused for the place of the file alone.
test.each([
  ['shared/src/a.ts', "import { X } from '@orvane/capture';", false],
  ['packages/capture/src/a.ts', "import { X } from '../../engine/index.ts';", false],
  ['packages/engine/src/a.ts', "import {\n  X,\n  Y,\n} from '@orvane/capture';", true],
  ['packages/engine/src/a.ts', "export * from '@orvane/store';", false],
  ['packages/store/src/a.ts', "import { X } from './b.ts';\nimport { Z } from '@orvane/catalog';", false],
  ['packages/stats/src/a.ts', "import type { X } from '@orvane/store/types';", true],
  ['packages/stats/src/a.ts', "import { X } from '@orvane/store';", false],
  ['packages/stats/src/a.ts', "import '../../../tools/import.ts';", false],
  ['src/main/a/b.ts', "import { X } from '@orvane/store';\nimport { readFileSync } from 'node:fs';", true],
  ['src/main/a/b.ts', "const page = await import('../../page/boot.tsx');", false],
  ['src/main/a/b.ts', "import type { X } from '../../window/window-calls.ts';", true],
  ['src/main/a/b.ts', "import { X } from '../../window/window-calls.ts';", false],
  ['src/page/a.ts', "import { X } from './history/b.ts';\nimport { Y } from '@orvane/shared';", true],
  ['src/page/kit/a.ts', "import { X } from '../match/b.ts';", false],
  ['src/page/kit/a.ts', "import { X } from '../App.tsx';", false],
  ['src/page/history/a.ts', "import { X } from '../match/b.ts';", true],
  ['src/page/history/a.ts', "import { X } from '../stats/b.ts';", false],
  ['src/page/stats/a.ts', "import { X } from '@orvane/stats';", false],
  ['src/page/unknown/a.ts', '', false],
  ['src/unknown/a.ts', '', false],
])('%s: %s', (file, source, allowed) => {
  // A refused row must give exactly one finding. The row of packages/store has two imports, of
  // which the one from its own folder must not be counted.
  expect(checkImports(rooms, file, source)).toHaveLength(allowed ? 0 : 1);
});

test('imports in a circle are found, also by a detour', () => {
  const sources = {
    'src/main/a/1.ts': "import { X } from '../b/1.ts';",
    'src/main/b/1.ts': "import { X } from './2.ts';",
    'src/main/b/2.ts': "import { X } from '../c.ts';",
    'src/main/c.ts': '',
  };
  expect(findCircles(new Map(Object.entries(sources)))).toEqual([]);
  // The way back leads to a second file of src/main/a that imports nothing, so no single file
  // reaches itself. The circle exists only between folders, and a type import is enough to close
  // it.
  const back = { ...sources, 'src/main/c.ts': "import type { X } from './a/2.ts';", 'src/main/a/2.ts': '' };
  expect(findCircles(new Map(Object.entries(back)))).toEqual([
    'Imports run in a circle: src/main/a > src/main/b > src/main/c.ts > src/main/a',
  ]);
});
