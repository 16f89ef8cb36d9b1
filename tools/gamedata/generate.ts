// Writes every file of game data, when `npm run generate` is called. It uses neither clock nor network, so the files
// are the same each time.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { writeSample } from '../traffic/sample.ts';
import { catalogFiles } from './catalog.ts';
import { toJson } from './document.ts';
import { writeIcons } from './icons.ts';
import { equipSets, unitLookups } from './lookups.ts';
import { writeProtocol } from './protocol.ts';
import { statCatalog } from './stats.ts';

/**
 * Down to which depth the entries of a catalog file have lines of their own. The tiers' rows lie two levels deeper than
 * the entries of other files.
 */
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
  // Number 0 means that no data pack has been published yet, so any published pack is newer.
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
