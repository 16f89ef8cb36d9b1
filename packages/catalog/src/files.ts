// Finds, reads and keeps the catalog's files. Each pair of folders is read once while the process runs.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorMessage, isPlainObject } from '@orvane/base';
import { CATALOG_DATA_FILES } from './data-files.ts';
import type { CatalogData, JsonObject } from './types.ts';

const ICON_MANIFEST = 'manifest.json';

/** Without a folder, the one that ships with the application. */
export interface CatalogFolders {
  dataDir?: string;
  iconsDir?: string;
}

export function catalogDataDir(): string {
  return fileURLToPath(new URL('../data', import.meta.url));
}

export function catalogIconsDir(): string {
  return fileURLToPath(new URL('../icons', import.meta.url));
}

/** Whether every required file is there; none of them is read. */
export function catalogDataPresent({
  dataDir = catalogDataDir(),
  iconsDir = catalogIconsDir(),
}: CatalogFolders = {}): boolean {
  return (
    CATALOG_DATA_FILES.every((name) => existsSync(join(dataDir, `${name}.json`))) &&
    existsSync(join(iconsDir, ICON_MANIFEST))
  );
}

const loaded = new Map<string, CatalogData>();

/** Reads the files, or answers what an earlier call read; `reload` reads them again. */
export function loadCatalogData({
  dataDir = catalogDataDir(),
  iconsDir = catalogIconsDir(),
  reload = false,
}: CatalogFolders & { reload?: boolean } = {}): CatalogData {
  const key = `${dataDir}\0${iconsDir}`;
  const known = loaded.get(key);
  if (known && !reload) return known;
  const files = CATALOG_DATA_FILES.map((name) => [
    name,
    readJson(join(dataDir, `${name}.json`), `orvane-catalog/${name}/`),
  ]);
  const manifest = readJson(join(iconsDir, ICON_MANIFEST), 'orvane-catalog/icons/');
  const data: CatalogData = { ...Object.fromEntries(files), manifest };
  loaded.set(key, data);
  return data;
}

/** Reads a catalog file, whose format must begin with the prefix. */
function readJson(path: string, formatPrefix: string): JsonObject {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    throw new Error(`@orvane/catalog: cannot read ${path}: ${errorMessage(error)}`, { cause: error });
  }
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw new Error(`@orvane/catalog: ${path} is not valid JSON: ${errorMessage(error)}`, { cause: error });
  }
  if (!isPlainObject(value) || typeof value.format !== 'string') {
    throw new Error(`@orvane/catalog: ${path} is not a catalog file (no format field)`);
  }
  if (!value.format.startsWith(formatPrefix)) {
    throw new Error(`@orvane/catalog: ${path} has format ${value.format}, expected ${formatPrefix}*`);
  }
  return value;
}
