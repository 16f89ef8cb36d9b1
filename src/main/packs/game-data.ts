// The game data that the application runs on: what it brings along, or a data pack in place of all of that.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  type CatalogFolders,
  catalogDataDir,
  type PackSources,
  readBundledPackRecord,
  readPackBuild,
} from '@orvane/catalog';
import type { CatalogPackStatus } from '@orvane/shared';
import { BUILT_IN_STAT_CATALOG } from '@orvane/stats';
import { PROTOCOL_FOLDER } from '../pipeline/protocol.ts';

export interface GameData {
  inUse: CatalogPackStatus['inUse'];
  sources: PackSources;
}

export function builtInGameData(): GameData {
  const catalogDir = dirname(catalogDataDir());
  const sources = {
    catalogDir,
    statsFile: fileURLToPath(BUILT_IN_STAT_CATALOG),
    protocolDir: PROTOCOL_FOLDER,
  };
  const { sequence } = readBundledPackRecord(catalogDir);
  return { inUse: { source: 'bundled', sequence, build: buildOf(sources) }, sources };
}

/** Null also for a build without a catalog. */
function buildOf(sources: PackSources): string | null {
  try {
    return readPackBuild(sources).catalogBuild;
  } catch {
    return null;
  }
}

export function catalogFoldersOf({ catalogDir }: PackSources): Required<CatalogFolders> {
  return { dataDir: join(catalogDir, 'data'), iconsDir: join(catalogDir, 'icons') };
}
