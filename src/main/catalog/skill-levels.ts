// Ties the skills of a unit to the list of skill levels that the game sends for it.
import { type PairedSkill, WIRE_SKILL_LEVEL_POSITIONS } from '@orvane/shared';
import type { CatalogView } from './view-types.ts';

const POSITIONS: ReadonlyMap<string | null, number> = new Map(Object.entries(WIRE_SKILL_LEVEL_POSITIONS));

/** The level of the skill in a catalog slot; null for a slot that the game sends no level for. */
export function levelInSlot(skillLevels: readonly (number | null)[], slot: string | null): number | null {
  const position = POSITIONS.get(slot);
  return position === undefined ? null : (skillLevels[position] ?? null);
}

export function pairSkills(
  skillIds: readonly number[],
  skillLevels: readonly (number | null)[],
  view: CatalogView,
): PairedSkill[] {
  return skillIds.map((skillId) => {
    const skill = view.skill(skillId);
    const slot = skill?.slot ?? null;
    return {
      skillId,
      name: skill?.name ?? null,
      icon: skill?.icon ?? null,
      slot,
      level: levelInSlot(skillLevels, slot),
    };
  });
}
