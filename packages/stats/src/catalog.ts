// The stat catalog in force, and the check that a newer one must pass.

import { readFileSync } from 'node:fs';
import { errorMessage, isPlainObject } from '@orvane/base';
import type { StatCatalog } from './types.ts';

/** The one format that this code reads. */
export const CATALOG_VERSION = 1;

export const BUILT_IN_STAT_CATALOG = new URL('../data/catalog.json', import.meta.url);

const NO_CATALOG: StatCatalog = {
  version: CATALOG_VERSION,
  revision: '',
  sourceHashes: {},
  characters: {},
  favorStatsPerLevel: [],
  potentials: {},
  equipment: { items: {}, sets: {} },
};

/** Why the built-in catalog cannot be used; null when it can. Without one, matches are shown without stat sheets. */
export let statCatalogProblem: string | null = null;

/** The built-in catalog, unless a data pack's replaces it at start. Functions that make sheets also accept another. */
export let statCatalog: StatCatalog = readBuiltIn();

function readBuiltIn(): StatCatalog {
  try {
    const catalog = JSON.parse(readFileSync(BUILT_IN_STAT_CATALOG, 'utf8'));
    const [error = null] = statCatalogErrors(catalog);
    statCatalogProblem = error;
    return error === null ? catalog : NO_CATALOG;
  } catch (error) {
    statCatalogProblem = errorMessage(error);
    return NO_CATALOG;
  }
}

/** Puts a catalog in force that `statCatalogErrors` has found usable. */
export function useStatCatalog(catalog: StatCatalog): void {
  statCatalog = catalog;
}

/** What keeps a parsed JSON value from being a stat catalog; nothing when it is one. */
export function statCatalogErrors(value: unknown): string[] {
  if (!isPlainObject(value)) return ['not a JSON object'];
  const { version, revision, favorStatsPerLevel, equipment, potentials, characters } = value;
  const errors: string[] = [];
  if (version !== CATALOG_VERSION) {
    errors.push(`version is ${JSON.stringify(version)}; this code reads ${CATALOG_VERSION}`);
  }
  if (typeof revision !== 'string' || revision === '') errors.push('revision must be a non-empty string');
  if (!Array.isArray(favorStatsPerLevel)) errors.push('favorStatsPerLevel must be an array');
  if (!isPlainObject(equipment) || !isPlainObject(equipment.items) || !isPlainObject(equipment.sets)) {
    errors.push('equipment must hold items and sets');
  }
  if (!isPlainObject(potentials)) errors.push('potentials must be an object');
  if (!isPlainObject(characters) || Object.keys(characters).length === 0) {
    errors.push('characters must be a non-empty object');
  } else {
    const lacking = Object.entries(characters).find(([, character]) => !isCharacter(character));
    if (lacking) errors.push(`characters.${lacking[0]} lacks class, element, stats or statPerLevel`);
  }
  return errors;
}

function isCharacter(value: unknown): boolean {
  return (
    isPlainObject(value) &&
    typeof value.class === 'string' &&
    typeof value.element === 'string' &&
    isPlainObject(value.stats) &&
    isPlainObject(value.statPerLevel)
  );
}
