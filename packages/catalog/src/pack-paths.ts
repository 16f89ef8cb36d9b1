// Which files a data pack may carry and must carry, and where the published ones lie.
import { CATALOG_DATA_FILES } from './data-files.ts';

export const PACK_PATHS = {
  iconsManifest: 'catalog/icons/manifest.json',
  stats: 'stats/catalog.json',
  equipSets: 'protocol/equip-sets.json',
  units: 'protocol/lookups/units.json',
} as const;

export const REQUIRED_PACK_PATHS: readonly string[] = [
  ...CATALOG_DATA_FILES.map((name) => `catalog/data/${name}.json`),
  ...Object.values(PACK_PATHS),
].sort();

/** Below the address that packs are downloaded from. */
export const PACK_REMOTE = {
  latest: 'catalog/latest.json',
  manifest: (sequence: number) => `catalog/packs/${sequence}/manifest.json`,
  signature: (sequence: number) => `catalog/packs/${sequence}/manifest.json.sig`,
  file: (sha256: string) => `catalog/files/${sha256}`,
} as const;

const ICON_PATH = /^catalog\/icons\/(?:[a-z0-9-]+\/){1,2}[A-Za-z0-9._-]+\.webp$/;
/** The name is free, because a pack may also bring files that only newer builds know. */
const DATA_PATH = /^catalog\/data\/([A-Za-z]{1,64})\.json$/;

/** Windows opens a device for these names, whatever their case and ending. "com1" cannot match `DATA_PATH`. */
const DEVICE_NAMES: readonly string[] = ['con', 'prn', 'aux', 'nul'];

export function isPackPath(path: string): boolean {
  if (Object.values<string>(PACK_PATHS).includes(path) || ICON_PATH.test(path)) return true;
  const name = DATA_PATH.exec(path)?.[1];
  if (name === undefined || DEVICE_NAMES.includes(name.toLowerCase())) return false;
  // Where case does not count, as on Windows, a file "Units.json" would replace "units.json".
  return !CATALOG_DATA_FILES.some((known) => known !== name && known.toLowerCase() === name.toLowerCase());
}
