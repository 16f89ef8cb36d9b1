// The ids of game terms, most of them by Orvane's own codes.

/** The stats that have a game term. The term's id is the stat's code, but `gameLabel` needs a table. */
export const STAT_TERM = {
  NST_ATK: 'NST_ATK',
  NST_HP: 'NST_HP',
  NST_DEF: 'NST_DEF',
  NST_TURN_SPEED: 'NST_TURN_SPEED',
  NST_NV_RATE_ATK: 'NST_NV_RATE_ATK',
  NST_NV_RATE_HP: 'NST_NV_RATE_HP',
  NST_NV_RATE_DEF: 'NST_NV_RATE_DEF',
  NST_NV_RATE_TURN_SPEED: 'NST_NV_RATE_TURN_SPEED',
  NST_RATE_CRITICAL: 'NST_RATE_CRITICAL',
  NST_RATE_CRITICAL_DAMAGE: 'NST_RATE_CRITICAL_DAMAGE',
  NST_RATE_EFFECT_HIT: 'NST_RATE_EFFECT_HIT',
  NST_RATE_EFFECT_EVADE: 'NST_RATE_EFFECT_EVADE',
  NST_RATE_HIT: 'NST_RATE_HIT',
  NST_RATE_EVADE: 'NST_RATE_EVADE',
  NST_RATE_DAMAGE_UP: 'NST_RATE_DAMAGE_UP',
  NST_RATE_DAMAGE_REDUCE: 'NST_RATE_DAMAGE_REDUCE',
  NST_RATE_PENETRATE_DEF: 'NST_RATE_PENETRATE_DEF',
  NST_RATE_CRITICAL_EVADE: 'NST_RATE_CRITICAL_EVADE',
  NST_SUPER_ARMOR: 'NST_SUPER_ARMOR',
} as const;

export const SHEET_STAT_TERM = {
  atk: 'NST_ATK',
  hp: 'NST_HP',
  def: 'NST_DEF',
  spd: 'NST_TURN_SPEED',
  crit_rate: 'NST_RATE_CRITICAL',
  crit_dmg: 'NST_RATE_CRITICAL_DAMAGE',
  eff_rate: 'NST_RATE_EFFECT_HIT',
  eff_resist: 'NST_RATE_EFFECT_EVADE',
} as const;

export const BUILD_STAT_TERM = {
  hp: 'NST_HP',
  spd: 'NST_TURN_SPEED',
  atk: 'NST_ATK',
  def: 'NST_DEF',
  critRate: 'NST_RATE_CRITICAL',
  critDmg: 'NST_RATE_CRITICAL_DAMAGE',
  effHit: 'NST_RATE_EFFECT_HIT',
  effResist: 'NST_RATE_EFFECT_EVADE',
  nvRateHp: 'NST_NV_RATE_HP',
  nvRateSpd: 'NST_NV_RATE_TURN_SPEED',
  nvRateAtk: 'NST_NV_RATE_ATK',
  nvRateDef: 'NST_NV_RATE_DEF',
} as const;

export const CLASS_TERM = {
  striker: 'NURT_STRIKER',
  defender: 'NURT_DEFENDER',
  ranger: 'NURT_RANGER',
  caster: 'NURT_CASTER',
  supporter: 'NURT_SUPPORTER',
  assassin: 'NURT_ASSASSIN',
} as const;

export const ELEMENT_TERM = {
  order: 'NUAT_ORDER',
  moon: 'NUAT_MOON',
  star: 'NUAT_STAR',
  chaos: 'NUAT_CHAOS',
  sun: 'NUAT_SUN',
} as const;

export const GRADE_TERM = {
  common: 'IG_COMMON',
  uncommon: 'IG_UNCOMMON',
  rare: 'IG_RARE',
  unique: 'IG_UNIQUE',
  legendary: 'IG_LEGENDARY',
} as const;

/** The gear slots, in the order in which a build lists them. */
export const GEAR_SLOT_TERM = {
  Weapon: 'ET_WEAPON',
  Gloves: 'ET_GLOVES',
  Armor: 'ET_ARMOR',
  Shoes: 'ET_SHOES',
  Necklace: 'ET_NECKLACE',
  Ring: 'ET_RING',
} as const;

export const SKILL_SLOT_TERM = {
  basic: 'SI_SKILL1',
  special: 'SI_SKILL2',
  hyper: 'SI_SKILL3',
  /** The name of the slot `hyper` in the table of team needs. */
  ultimate: 'SI_SKILL3',
  passive: 'SI_PASSIVE_SKILL',
  astand: 'SI_PASSIVE_SKILL',
} as const;

/** Skill slots by their names in the battle packets. */
export const WIRE_SLOT_TERM = {
  NSI_SKILL_1_ATTACK: 'SI_SKILL1',
  NSI_SKILL_2_SPECIAL: 'SI_SKILL2',
  NSI_SKILL_3_HYPER: 'SI_SKILL3',
} as const;

export const ATTACK_TYPE_TERM = {
  CrossAttack: 'SI_CROSS_ATTACK',
  RevengeAttack: 'SI_REVENGE_ATTACK',
  ReactAttack: 'SI_TRIGGER_SKILL',
} as const;

/** "Preemptive Guard": a unit takes the attack that was aimed at another. */
export const GUARD_TERM = 'SI_GUIDE_NAME_20407';
