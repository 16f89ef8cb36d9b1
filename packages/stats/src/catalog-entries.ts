// Reads single entries of a stat catalog. The check of a catalog looks only at its outline, so an entry may lack a part:
// then it reads as absent, and holds the sheets that need it instead of failing them or bending their figures.
import { STAT_KEYS } from './stat-keys.ts';
import type { EquipmentSet, FavorLevel, PotentialLevel, StatCatalog, StatCharacter } from './types.ts';
import { isRecord } from './values.ts';

/** A character whose own stats, growth and resonances can all be counted. One whose passives cannot has none. */
export function characterEntry(catalog: StatCatalog, templateId: number | null): StatCharacter | null {
  const character = catalog.characters[`${templateId}`];
  if (!isRecord(character) || !isRecord(character.stats) || !isRecord(character.statPerLevel)) return null;
  const { stats, statPerLevel, resonances, passiveStatsByStar } = character;
  const complete =
    STAT_KEYS.every((stat) => Number.isFinite(stats[stat])) &&
    Object.values(statPerLevel).every(Number.isFinite) &&
    (resonances == null || isListOf(resonances, isResonance));
  if (!complete) return null;
  const readable = isListOf(passiveStatsByStar, (passive) => isListOf(passive, isStatValue));
  return {
    ...character,
    resonances: resonances ?? [],
    passiveStatsByStar: readable ? passiveStatsByStar : [],
  };
}

/** Empty when one of the levels cannot be read. */
export function favorLevels({ favorStatsPerLevel }: StatCatalog): FavorLevel[] {
  const readable = isListOf(
    favorStatsPerLevel,
    (entry) => isRecord(entry) && Number.isFinite(entry.level) && isListOf(entry.stats, isStatValue),
  );
  return readable ? favorStatsPerLevel : [];
}

/** Whether the catalog has a potential at any level. */
export function knowsPotential(catalog: StatCatalog, id: number | null): boolean {
  return isRecord(catalog.potentials[`${id}`]);
}

export function potentialEntry(
  catalog: StatCatalog,
  id: number | null,
  level: number | null,
): PotentialLevel | null {
  const entry = catalog.potentials[`${id}`]?.[`${level}`];
  const complete =
    isRecord(entry) &&
    isRecord(entry.stats) &&
    Object.values(entry.stats).every(Number.isFinite) &&
    Array.isArray(entry.unsupportedTypes);
  return complete ? entry : null;
}

export function setEntry(catalog: StatCatalog, setId: number | null | undefined): EquipmentSet | null {
  const set = catalog.equipment.sets[`${setId}`];
  const complete =
    isRecord(set) &&
    Number.isInteger(set.needParts) &&
    set.needParts > 0 &&
    isListOf(
      set.stats,
      (bonus) => isRecord(bonus) && typeof bonus.stat === 'string' && Number.isFinite(bonus.value),
    );
  return complete ? set : null;
}

function isListOf(value: unknown, isEntry: (entry: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isEntry);
}

function isResonance(value: unknown): boolean {
  return isRecord(value) && Number.isFinite(value.unlockLevel ?? 0) && isListOf(value.stats, isStatValue);
}

function isStatValue(value: unknown): boolean {
  return isRecord(value) && typeof value.type === 'string' && Number.isFinite(value.value);
}
