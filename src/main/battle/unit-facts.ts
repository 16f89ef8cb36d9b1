// What a stored match tells of its fielded units, while their fight does not: skill levels and build speeds.
import { reconstructRanked, unitFromDetail } from '@orvane/stats';
import type { StoredUnitDetail } from '@orvane/store/types';
import { pairSkills } from '../catalog/skill-levels.ts';
import { type RotationEntries, rotationLevelFor } from '../catalog/unit-sheet.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import type { SkillLevelOf } from './fight-view.ts';
import type { SpeedFacts, SpeedOf } from './opening.ts';

const NO_FACTS: SpeedFacts = { build: null, rotationStacks: null };

/**
 * All builds are worked out here, once, and the function returned only looks them up. Facts are
 * kept by template, so of two units with the same template the later one counts.
 */
export function speedFactsOf(
  units: readonly StoredUnitDetail[],
  mode: string,
  rotationEntries: RotationEntries | null,
): SpeedOf {
  const facts = new Map(
    units.map((unit) => {
      const { result } = reconstructRanked(unitFromDetail(unit), mode);
      const rotationStacks = rotationLevelFor(unit.templateId, rotationEntries);
      // Without a reconstructed build the speed is null, but the rotation stacks are still told.
      return [unit.templateId, { build: result?.values.spd ?? null, rotationStacks }];
    }),
  );
  return (templateId) => facts.get(templateId) ?? NO_FACTS;
}

export function skillLevelsOf(units: readonly StoredUnitDetail[], view: CatalogView): SkillLevelOf {
  const levels = new Map<string, number>();
  for (const { templateId, skillLevels } of units) {
    // A unit that the catalog does not know is paired with an empty list of skills.
    for (const { skillId, level } of pairSkills(view.unit(templateId)?.skills ?? [], skillLevels, view)) {
      // An unknown level is not stored, so the lookup's fallback answers null for it. The key
      // joins both ids as text because a Map would compare arrays by identity.
      if (level !== null) levels.set(`${templateId} ${skillId}`, level);
    }
  }
  return (templateId, skillId) => levels.get(`${templateId} ${skillId}`) ?? null;
}
