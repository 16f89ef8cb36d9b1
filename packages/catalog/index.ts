export { isDependable, type Provider, teamCoverage, unitCoverage } from './src/capabilities.ts';
export { createCatalog } from './src/catalog.ts';
export { tableOf } from './src/file-values.ts';
export {
  type CatalogFolders,
  catalogDataDir,
  catalogDataPresent,
  catalogIconsDir,
  loadCatalogData,
} from './src/files.ts';
export { findTier } from './src/find-tier.ts';
export { DEFAULT_ICON_BASE_URL, UNIT_CLASSES, UNIT_ELEMENTS } from './src/icons.ts';
export {
  CATALOG_LOCALES,
  type CatalogLocale,
  DEFAULT_LOCALE,
  type LocalizedText,
  textIn,
} from './src/locale.ts';
export * from './src/pack-compatibility.ts';
export {
  PACK_FORMAT,
  PACK_MANIFEST_FILE,
  type PackFile,
  type PackFormats,
  type PackManifest,
  readPackManifest,
  readPackPointer,
} from './src/pack-manifest.ts';
export { PACK_REMOTE } from './src/pack-paths.ts';
export * from './src/pack-sources.ts';
export { loadRaids, type RaidLookup } from './src/raids.ts';
export type * from './src/types.ts';
export { compareAppVersions } from './src/versions.ts';
