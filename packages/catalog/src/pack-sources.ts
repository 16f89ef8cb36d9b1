// The files of a data pack on the disk, or of the built-in data in the same form: where they lie and what they say.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { isPlainObject } from '@orvane/base';
import { CATALOG_DATA_FILES } from './data-files.ts';
import { isHex, isShortText, isWhole, type PackFormats } from './pack-manifest.ts';
import { isPackPath, PACK_PATHS, REQUIRED_PACK_PATHS } from './pack-paths.ts';
import { staysInside } from './stays-inside.ts';
import type { JsonObject } from './types.ts';

export interface PackSources {
  /** Holds the folders "data" and "icons". */
  catalogDir: string;
  statsFile: string;
  protocolDir: string;
}

export function packDirSources(packDir: string): PackSources {
  return {
    catalogDir: join(packDir, 'catalog'),
    statsFile: join(packDir, 'stats', 'catalog.json'),
    protocolDir: join(packDir, 'protocol'),
  };
}

/** Where a file of a pack lies. Downloads are written there, so a path that leads elsewhere is refused here as well. */
export function packSourceFile(sources: PackSources, path: string): string {
  if (path === PACK_PATHS.stats) return sources.statsFile;
  const folders = { 'catalog/': sources.catalogDir, 'protocol/': sources.protocolDir };
  for (const [start, folder] of Object.entries(folders)) {
    if (path.startsWith(start) && staysInside(path)) return join(folder, path.slice(start.length));
  }
  throw new Error(`${path} is not a pack path`);
}

/** Every file that a pack of these sources carries, by path. */
export function listPackPaths(sources: PackSources): string[] {
  // The icon manifest is in both lists.
  const paths = [...new Set([...iconPaths(sources), ...REQUIRED_PACK_PATHS])].sort();
  for (const path of paths) {
    const file = packSourceFile(sources, path);
    if (!isPackPath(path)) throw new Error(`${file} is not a file a pack may carry (${path})`);
    if (!existsSync(file)) throw new Error(`${file} is missing (${path})`);
  }
  return paths;
}

function iconPaths({ catalogDir }: PackSources): string[] {
  const iconsDir = join(catalogDir, 'icons');
  // `listPackPaths` then reports that the icon manifest is missing.
  if (!existsSync(iconsDir)) return [];
  return readdirSync(iconsDir, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(catalogDir, join(entry.parentPath, entry.name)))
    .map((file) => `catalog/${file.split(sep).join('/')}`);
}

/** The formats that the content itself names. */
export function readPackFormats(sources: PackSources): PackFormats {
  const versions = CATALOG_DATA_FILES.map((name) => {
    const file = packSourceFile(sources, `catalog/data/${name}.json`);
    return trailingNumber(readObject(file).format, `orvane-catalog/${name}/`, file);
  });
  const [catalog, ...others] = new Set(versions);
  if (others.length > 0) {
    throw new Error(`the catalog data files are in different formats (${[catalog, ...others].join(', ')})`);
  }
  const manifestFile = packSourceFile(sources, PACK_PATHS.iconsManifest);
  const icons = trailingNumber(readObject(manifestFile).format, 'orvane-catalog/icons/', manifestFile);
  const { version } = readObject(sources.statsFile);
  if (!Number.isSafeInteger(version)) throw new Error(`${sources.statsFile} has no integer version`);
  const unitsFile = packSourceFile(sources, PACK_PATHS.units);
  const { format } = readObject(unitsFile);
  if (typeof format !== 'string' || format === '') throw new Error(`${unitsFile} has no format`);
  return { catalog: catalog!, icons, stats: version as number, units: format };
}

function trailingNumber(format: unknown, prefix: string, file: string): number {
  const version =
    typeof format === 'string' && format.startsWith(prefix) ? Number(format.slice(prefix.length)) : 0;
  if (!Number.isSafeInteger(version) || version < 1) {
    throw new Error(`${file} has format ${JSON.stringify(format)}, expected ${prefix}<n>`);
  }
  return version;
}

/** What the units file says of the game build that the data was taken from. */
export function readPackBuild(sources: PackSources): {
  catalogBuild: string | null;
  patchDate: string | null;
} {
  const { build, patchDate } = readObject(packSourceFile(sources, 'catalog/data/units.json'));
  return {
    catalogBuild: isShortText(build) ? build : null,
    patchDate: isShortText(patchDate) ? patchDate : null,
  };
}

interface BundledPackRecord {
  /** The published pack that the built-in data corresponds to; 0 before the first. */
  sequence: number;
  /** Tells people which files exactly that pack had; the application goes by `sequence` alone. */
  manifestSha256: string | null;
}

/** A record that is missing or damaged reads as older than every pack. */
export function readBundledPackRecord(catalogDir: string): BundledPackRecord {
  const none = { sequence: 0, manifestSha256: null };
  let record: JsonObject;
  try {
    record = readObject(join(catalogDir, 'pack.json'));
  } catch {
    return none;
  }
  const { sequence, manifestSha256: digest } = record;
  if (!isWhole(sequence, 0)) return none;
  return { sequence, manifestSha256: isHex(digest, 64) ? digest : null };
}

function readObject(file: string): JsonObject {
  const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
  if (!isPlainObject(value)) throw new Error(`${file} is not a JSON object`);
  return value;
}
