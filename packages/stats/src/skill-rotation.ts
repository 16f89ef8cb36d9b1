// Weighs a Champion's damaging skills by their cooldown into one expected damage figure.
import { isPvpMode } from './combat-stats.ts';
import { computeDamage, DEF_CONST_PVE, DEF_CONST_PVP } from './damage.ts';
import type { CalculationMode, DamageFactor, SkillDamageFact, StatRecord } from './types.ts';

/** A skill that takes part in the rotation. A `SkillDamageFact` may be of any other slot, or deal no damage. */
export interface RotationSkill {
  type: 'basic' | 'special' | 'ultimate';
  target?: string;
  /** The fact's cooldown. Without one, the skill can be used every turn. */
  cooltime?: number;
  factor: DamageFactor;
  /** The fact's bonuses by level, in percent: the first is that of level 1. */
  dmgBonusByIndex: readonly number[];
  level: number | null;
}

const SLOT_TYPE: ReadonlyMap<string, RotationSkill['type']> = new Map([
  ['basic', 'basic'],
  ['special', 'special'],
  ['hyper', 'ultimate'],
]);

/** The skill level that is assumed when none was captured. */
const DEFAULT_SKILL_LEVEL = 7;

/** How many enemies share the damage of a skill that hits them all. */
const ENEMIES = 4;

/** The skills that deal damage from a stat. */
export function rotationSkills(facts: readonly SkillDamageFact[]): RotationSkill[] {
  return facts.flatMap(({ slot, factor, target, cooldown, dmgBonusByLevel, level }) => {
    const type = SLOT_TYPE.get(slot);
    if (!type || !Object.values(factor).some((rate) => rate > 0)) return [];
    const skill = { type, cooltime: cooldown, factor, dmgBonusByIndex: dmgBonusByLevel, level };
    return [target === null ? skill : { ...skill, target }];
  });
}

/** How often each skill is used: the basic skills share the turns that the others leave. */
export function rotationWeights(skills: readonly RotationSkill[]): number[] {
  const weights = skills.map(({ type, cooltime = 0 }) => (type === 'basic' ? 0 : 1 / (cooltime + 1)));
  const left = Math.max(0, 1 - weights.reduce((sum, weight) => sum + weight, 0));
  const basics = skills.filter(({ type }) => type === 'basic').length;
  return weights.map((weight, index) => (skills[index]!.type === 'basic' ? left / basics : weight));
}

/** The expected damage of a sheet's rotation; null when it deals none. */
export function rotationDamage(
  sheet: StatRecord,
  skills: readonly RotationSkill[],
  mode: CalculationMode,
): number | null {
  const weights = rotationWeights(skills);
  const { atk = 0, hp = 0, def = 0, spd = 0, crit_rate = 0, crit_dmg = 0 } = sheet;
  let total = 0;
  for (const [index, skill] of skills.entries()) {
    const { nonCrit, crit, critRate } = computeDamage({
      atk,
      hp,
      def,
      spd,
      critRate: crit_rate,
      critDamage: crit_dmg,
      damageFactor: skill.factor,
      hitCount: skill.target === 'enemy_all' ? ENEMIES : 1,
      skillLevelDmgBonus: levelBonus(skill),
      isCounter: skill.target === 'react_enemy_target',
      ...targetDefFor(mode),
    });
    total += weights[index]! * (nonCrit.mid * (1 - critRate) + crit.mid * critRate);
  }
  return total > 0 ? total : null;
}

/** A level above the last one known has the last bonus. */
function levelBonus({ level, dmgBonusByIndex }: RotationSkill): number {
  const known = Math.min(dmgBonusByIndex.length, Math.max(1, level ?? DEFAULT_SKILL_LEVEL));
  return (dmgBonusByIndex[known - 1] ?? 0) / 100;
}

/** The DEF of the usual target, and the constant that it is measured against. */
function targetDefFor(mode: CalculationMode): { targetDef: number; defConst: number } {
  const def = isPvpMode(mode) ? DEF_CONST_PVP : DEF_CONST_PVE;
  return { targetDef: def, defConst: def };
}
