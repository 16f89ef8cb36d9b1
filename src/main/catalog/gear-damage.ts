// Tells how much damage a unit's gear adds by its substats, from what the catalog says of the unit's skills.
import type { GearDamage } from '@orvane/shared';
import { gearDamageReadout, type SkillDamageFact, unitFromDetail } from '@orvane/stats';
import type { StoredUnitDetail } from '@orvane/store/types';
import { readoutReason } from './sheet-text.ts';
import { levelInSlot } from './skill-levels.ts';
import type { CatalogView } from './view-types.ts';

/** Stands for a unit whose skills are known to deal no damage from stats. */
const NO_DAMAGE: SkillDamageFact = {
  slot: 'none',
  factor: { atk: 0, hp: 0, def: 0, spd: 0 },
  target: null,
  hitCount: 1,
  cooldown: 0,
  dmgBonusByLevel: [],
  level: null,
};

export function buildGearDamage(stored: StoredUnitDetail, mode: string, view: CatalogView): GearDamage {
  const readout = gearDamageReadout(unitFromDetail(stored), mode, damageFactsOf(stored, view));
  return {
    unit: readout.unit,
    pieces: readout.pieces,
    unavailable: readoutReason(readout),
    skills: readout.skills,
  };
}

/** Empty when the catalog tells nothing of the unit's damage. */
export function damageFactsOf(
  { templateId, skillLevels }: Pick<StoredUnitDetail, 'templateId' | 'skillLevels'>,
  view: CatalogView,
): SkillDamageFact[] {
  const skills = (view.unit(templateId)?.skills ?? []).map((skillId) => view.skill(skillId));
  const facts = skills.flatMap((skill): SkillDamageFact[] => {
    if (!skill?.damage) return [];
    const { factor, target, hitCount, cooldown, dmgBonusByLevel } = skill.damage;
    const level = levelInSlot(skillLevels, skill.slot);
    return [{ slot: skill.slot ?? '', factor, target, hitCount, cooldown, dmgBonusByLevel, level }];
  });
  if (facts.length > 0) return facts;
  return skills.some((skill) => skill?.damage === null) ? [NO_DAMAGE] : [];
}
