export {
  betterCapability,
  dependability,
  isDependable,
  type Provider,
  type TeamCoverage,
  teamCoverage,
  type UnitCoverage,
  unitCoverage,
} from './src/capabilities.ts';
export { type CatalogOptions, createCatalog } from './src/catalog.ts';
export {
  CATALOG_DATA_FILES,
  type CatalogFolders,
  catalogDataDir,
  catalogDataPresent,
  catalogIconsDir,
  loadCatalogData,
} from './src/files.ts';
export { DEFAULT_ICON_BASE_URL, ICON_KINDS, UNIT_CLASSES, UNIT_ELEMENTS } from './src/icons.ts';
export { tableOf } from './src/json.ts';
export {
  CATALOG_LOCALES,
  type CatalogLocale,
  DEFAULT_LOCALE,
  isCatalogLocale,
  type LocalizedText,
  normalizeLocale,
  pick,
  textIn,
} from './src/locale.ts';
export * from './src/pack-compatibility.ts';
export {
  MAX_PACK_BYTES,
  MAX_PACK_FILE_BYTES,
  MAX_PACK_FILES,
  type ManifestReading,
  PACK_FORMAT,
  PACK_MANIFEST_FILE,
  type PackFile,
  type PackFormats,
  type PackManifest,
  packManifestErrors,
  readPackManifest,
  readPackPointer,
} from './src/pack-manifest.ts';
export { PACK_PATHS, PACK_REMOTE, REQUIRED_PACK_PATHS } from './src/pack-paths.ts';
export * from './src/pack-sources.ts';
export type { ExLadderLevel, RaidGroup, RaidLookup, RaidSeason } from './src/raids.ts';
export { loadRaids, RAIDS_FORMAT, readRaids } from './src/raids.ts';
export { findTier } from './src/tiers.ts';
export type * from './src/types.ts';
export { compareAppVersions } from './src/versions.ts';
