// The files in the catalog's data folder, by their names.

/**
 * A data pack must have all of these files, so a new file here makes every older pack unusable. A new table inside one
 * of them does not, because a missing table reads as an empty one.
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
