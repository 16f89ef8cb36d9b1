// Writes every file of game data: the one entry that `npm run generate` runs. No clock, no network, the same bytes each time.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { writeSample } from '../traffic/sample.ts';
import { catalogFiles } from './catalog.ts';
import { toJson } from './document.ts';
import { writeIcons } from './icons.ts';
import { equipSets, unitLookups } from './lookups.ts';
import { writeProtocol } from './protocol.ts';
import { statCatalog } from './stats.ts';

/** How deep a catalog file opens onto lines of its own; the rows of the tiers lie two levels further in. */
const depthOf = (name: string): number => (name === 'tiers' ? 4 : 2);

/** The text of each data file by its path from the repository's root. */
const dataFiles = (): Readonly<Record<string, string>> => ({
  'packages/stats/data/catalog.json': toJson(statCatalog(), 3),
  ...Object.fromEntries(
    Object.entries(catalogFiles()).map(([name, content]) => [
      `packages/catalog/data/${name}.json`,
      toJson(content, depthOf(name)),
    ]),
  ),
  // No data pack was ever published, so any published one is newer.
  'packages/catalog/pack.json': toJson({ sequence: 0, manifestSha256: null }, 0),
  'packages/engine/assets/protocol/lookups/units.json': toJson(unitLookups(), 2),
  'packages/engine/assets/protocol/equip-sets.json': toJson(equipSets(), 2),
});

export const writeGameData = async (root: string): Promise<void> => {
  for (const [path, text] of Object.entries(dataFiles())) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  await writeIcons(join(root, 'packages/catalog/icons'));
  writeProtocol(root);
  writeSample(root);
};

if (import.meta.main) await writeGameData(resolve(import.meta.dirname, '../..'));
