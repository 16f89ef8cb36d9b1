// The files in the catalog's data folder, by their names.

/**
 * In the order in which they are read. A data pack must carry them all, so one more refuses every older pack; a table that
 * is new in one of them may be missing.
 */
export const CATALOG_DATA_FILES = [
  'units',
  'skills',
  'equipment',
  'sets',
  'potentials',
  'tiers',
  'pvp',
  'strings',
  'buffs',
  'breakSkills',
  'capabilities',
] as const;
export type CatalogFileName = (typeof CATALOG_DATA_FILES)[number];
