// Reads single entries of a stat catalog. `statCatalogErrors` checks only a catalog's outline, so an entry may lack a
// part. It then counts as missing, and a sheet that needs it shows no figures instead of wrong ones.
import { isPlainObject } from '@orvane/base';
import { STAT_KEYS } from './stat-keys.ts';
import type { EquipmentSet, FavorLevel, PotentialLevel, StatCatalog, StatCharacter } from './types.ts';

/** A character whose stats, growth and resonances are readable. Passives that are not readable are left out. */
export function characterEntry(catalog: StatCatalog, templateId: number | null): StatCharacter | null {
  const character = catalog.characters[`${templateId}`];
  if (character === undefined) return null;
  const { stats, statPerLevel, resonances, passiveStatsByStar } = character;
  const complete =
    STAT_KEYS.every((stat) => Number.isFinite(stats[stat])) &&
    Object.values(statPerLevel).every(Number.isFinite) &&
    (resonances == null || isListOf(resonances, isResonance));
  if (!complete) return null;
  const readable = isListOf(passiveStatsByStar, (passive) => isListOf(passive, isStatValue));
  return readable ? character : { ...character, passiveStatsByStar: [] };
}

/** Empty when one of the levels cannot be read. */
export function favorLevels({ favorStatsPerLevel }: StatCatalog): FavorLevel[] {
  const readable = favorStatsPerLevel.every(
    (entry) => isPlainObject(entry) && Number.isFinite(entry.level) && isListOf(entry.stats, isStatValue),
  );
  return readable ? favorStatsPerLevel : [];
}

/** Whether the catalog has a potential at any level. */
export function knowsPotential(catalog: StatCatalog, id: number | null): boolean {
  return isPlainObject(catalog.potentials[`${id}`]);
}

export function potentialEntry(
  catalog: StatCatalog,
  id: number | null,
  level: number | null,
): PotentialLevel | null {
  const entry = catalog.potentials[`${id}`]?.[`${level}`];
  const complete =
    isPlainObject(entry) &&
    isPlainObject(entry.stats) &&
    Object.values(entry.stats).every(Number.isFinite) &&
    Array.isArray(entry.unsupportedTypes);
  return complete ? entry : null;
}

export function setEntry(catalog: StatCatalog, setId: number | null | undefined): EquipmentSet | null {
  const set = catalog.equipment.sets[`${setId}`];
  const complete =
    isPlainObject(set) &&
    Number.isInteger(set.needParts) &&
    set.needParts > 0 &&
    isListOf(
      set.stats,
      (bonus) => isPlainObject(bonus) && typeof bonus.stat === 'string' && Number.isFinite(bonus.value),
    );
  return complete ? set : null;
}

function isListOf(value: unknown, isEntry: (entry: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isEntry);
}

function isResonance(value: unknown): boolean {
  return (
    isPlainObject(value) && Number.isFinite(value.unlockLevel ?? 0) && isListOf(value.stats, isStatValue)
  );
}

function isStatValue(value: unknown): boolean {
  return isPlainObject(value) && typeof value.type === 'string' && Number.isFinite(value.value);
}
