// The game's own words: taken from the game data in the player's data language, and marked with that language.
import { activeLocale, mark, PSEUDO_LOCALE, pseudoTerm, TERM_OVERRIDES } from '@orvane/shared';
import { englishUi } from './messages.tsx';

export const STAT_TERM = selfNamed([
  'NST_ATK',
  'NST_HP',
  'NST_DEF',
  'NST_TURN_SPEED',
  'NST_NV_RATE_ATK',
  'NST_NV_RATE_HP',
  'NST_NV_RATE_DEF',
  'NST_NV_RATE_TURN_SPEED',
  'NST_RATE_CRITICAL',
  'NST_RATE_CRITICAL_DAMAGE',
  'NST_RATE_EFFECT_HIT',
  'NST_RATE_EFFECT_EVADE',
  'NST_RATE_HIT',
  'NST_RATE_EVADE',
  'NST_RATE_DAMAGE_UP',
  'NST_RATE_DAMAGE_REDUCE',
  'NST_RATE_PENETRATE_DEF',
  'NST_RATE_CRITICAL_EVADE',
  'NST_SUPER_ARMOR',
]);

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

/** In the order in which a build lists its gear. */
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
  ultimate: 'SI_SKILL3',
  passive: 'SI_PASSIVE_SKILL',
  astand: 'SI_PASSIVE_SKILL',
} as const;

/** Skill slots as the battle packets name them. */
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

function selfNamed<const T extends string>(ids: readonly T[]): { readonly [id in T]: id } {
  return Object.fromEntries(ids.map((id) => [id, id])) as { [id in T]: id };
}

/** What a map holds for a code that came from elsewhere, or null. */
export function lookUp<T>(map: Readonly<Record<string, T>>, code: string): T | null {
  return Object.hasOwn(map, code) ? (map[code] ?? null) : null;
}

interface FoundTerm {
  text: string;
  fromCatalog: boolean;
}

function findTerm(id: string, wantEnglish: boolean, catalog: Readonly<Record<string, string>>): FoundTerm {
  const preferred = lookUp(TERM_OVERRIDES, id);
  if (wantEnglish && preferred !== null) return { text: preferred, fromCatalog: false };
  const text = lookUp(catalog, id);
  if (text !== null) return { text, fromCatalog: true };
  return { text: preferred ?? lookUp(activeLocale().terms.en, id) ?? id, fromCatalog: false };
}

function dataTerm(id: string): FoundTerm {
  const { data, terms } = activeLocale();
  return findTerm(id, data === 'en', terms.data);
}

/** A game word that stands alone, such as a label or a column head: in the data language. */
export function term(id: string): string {
  return shown(dataTerm(id).text);
}

/** A game word inside a sentence of the interface: in the interface language. */
export function termParam(id: string): string {
  return shown(findTerm(id, englishUi(), activeLocale().terms.ui).text);
}

function shown(text: string): string {
  return activeLocale().ui === PSEUDO_LOCALE ? pseudoTerm(text) : text;
}

/** A game text with its numbered holes filled: "T{0}" with 3 is "T3". A hole without a value stays. */
export function fillGameTemplate(
  template: string,
  values: readonly (string | number | null | undefined)[],
): string {
  return template.replace(/\{(\d+)\}/g, (hole, index) => String(values[Number(index)] ?? hole));
}

/** The marks of an element that shows a game term, or without an id a name from the game data. */
export function gameText(id?: string): Readonly<Record<string, string>> {
  const { ui, data } = activeLocale();
  const lang = id === undefined || dataTerm(id).fromCatalog ? data : 'en';
  const documentLanguage = ui === PSEUDO_LOCALE ? 'en' : ui;
  return lang === documentLanguage ? mark('verbatim') : { ...mark('verbatim'), lang };
}
