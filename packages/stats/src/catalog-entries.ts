// Reads single entries of a stat catalog. `statCatalogErrors` checks only a catalog's outline, so an entry may lack a
// part. It then counts as missing, and a sheet that needs it shows no figures instead of wrong ones.
import { isPlainObject } from '@orvane/base';
import { STAT_KEYS } from './stat-keys.ts';
import type { EquipmentSet, FavorLevel, PotentialLevel, StatCatalog, StatCharacter } from './types.ts';

/** A character whose stats, growth and resonances are readable. Passives that are not readable are left out. */
export function characterEntry(catalog: StatCatalog, templateId: number | null): StatCharacter | null {
  return readCharacter(catalog.characters[`${templateId}`]);
}

const readCharacter = once((character: StatCharacter): StatCharacter | null => {
  const { stats, statPerLevel, resonances, passiveStatsByStar } = character;
  const complete =
    STAT_KEYS.every((stat) => Number.isFinite(stats[stat])) &&
    Object.values(statPerLevel).every(Number.isFinite) &&
    (resonances == null || isListOf(resonances, isResonance));
  if (!complete) return null;
  const readable = isListOf(passiveStatsByStar, (passive) => isListOf(passive, isStatValue));
  return { ...character, passiveStatsByStar: readable ? passiveStatsByStar : [] };
});

/** Empty when one of the levels cannot be read. */
export function favorLevels({ favorStatsPerLevel }: StatCatalog): FavorLevel[] {
  return readFavor(favorStatsPerLevel) ?? [];
}

const readFavor = once((levels: FavorLevel[]): FavorLevel[] | null => {
  const readable = isListOf(
    levels,
    (entry) => isPlainObject(entry) && Number.isFinite(entry.level) && isListOf(entry.stats, isStatValue),
  );
  return readable ? levels : null;
});

/** Whether the catalog has a potential at any level. */
export function knowsPotential(catalog: StatCatalog, id: number | null): boolean {
  return isPlainObject(catalog.potentials[`${id}`]);
}

export function potentialEntry(
  catalog: StatCatalog,
  id: number | null,
  level: number | null,
): PotentialLevel | null {
  return readPotential(catalog.potentials[`${id}`]?.[`${level}`]);
}

const readPotential = once((entry: PotentialLevel): PotentialLevel | null => {
  const complete =
    isPlainObject(entry.stats) &&
    Object.values(entry.stats).every(Number.isFinite) &&
    Array.isArray(entry.unsupportedTypes);
  return complete ? entry : null;
});

export function setEntry(catalog: StatCatalog, setId: number | null | undefined): EquipmentSet | null {
  return readSet(catalog.equipment.sets[`${setId}`]);
}

const readSet = once((set: EquipmentSet): EquipmentSet | null => {
  const complete =
    Number.isInteger(set.needParts) &&
    set.needParts > 0 &&
    isListOf(
      set.stats,
      (bonus) => isPlainObject(bonus) && typeof bonus.stat === 'string' && Number.isFinite(bonus.value),
    );
  return complete ? set : null;
});

/**
 * Checks each entry once: thousands of sheets ask for the same few, and a catalog never changes. Null for what is no
 * record or list.
 */
function once<Entry extends object, Read>(check: (entry: Entry) => Read | null) {
  const checked = new WeakMap<Entry, Read | null>();
  return (entry: Entry | undefined): Read | null => {
    if (typeof entry !== 'object' || entry === null) return null;
    let read = checked.get(entry);
    if (read === undefined) {
      read = check(entry);
      checked.set(entry, read);
    }
    return read;
  };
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
