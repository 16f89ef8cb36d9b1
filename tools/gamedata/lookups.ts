// Makes the two lookup files that ship with the protocol: one for the names and roles of units, one for the names,
// slots and sets of gear. The files have every field of their formats, also those that the application does not read.
import { allGear } from './stats.ts';
import { term } from './terms.ts';
import { mannered, word } from './words.ts';
import { type Champion, champions, type GearItem, type GearSlot, gearSets, otherUnits } from './world.ts';

const keyOf = (name: string): string => name.toUpperCase().replace(/[^A-Z0-9]+/g, '_');

type Named = { readonly id: number; readonly name: string; readonly title?: string | null };

/** The title of a Champion, such as "Summer", if a Champion with a lower id has the same name. Otherwise null. */
const variantOf = ({ id, name, title = null }: Named): string | null =>
  champions.some((other) => other.name === name && other.id < id) ? title : null;

/** The key by which the game's assets name a unit. */
export const assetKey = (unit: Named): string => {
  const variant = variantOf(unit);
  return keyOf(variant === null ? unit.name : `${unit.name} ${variant}`);
};

const lookupOf = (champion: Champion) => {
  const variant = variantOf(champion);
  const key = assetKey(champion);
  return {
    name: champion.name,
    display_name: variant === null ? champion.name : `${champion.name} (${variant})`,
    variant,
    name_key: `UNIT_NAME_${key}`,
    title: champion.title,
    title_key: champion.title === null ? null : `UNIT_TITLE_${key}`,
    internal_id: key.toLowerCase(),
    character_category_id: champions.find(({ name }) => name === champion.name)!.id,
    rarity: champion.grade,
    unit_kind: 'champion',
    role: champion.class,
    role_subtype: null,
    adjust_type: champion.element,
    attack_tag: attackTag(champion),
    stat_profile: champion.class,
    portrait: `units/portrait/${champion.id}.webp`,
  };
};

export const attackTag = ({ class: unitClass }: Champion): string =>
  unitClass === 'ranger' || unitClass === 'caster' || unitClass === 'supporter' ? 'ranged' : 'melee';

const otherLookup = (unit: (typeof otherUnits)[number]) => ({
  name: unit.name,
  display_name: unit.name,
  variant: null,
  name_key: `UNIT_NAME_${assetKey(unit)}`,
  title: null,
  title_key: null,
  internal_id: assetKey(unit).toLowerCase(),
  character_category_id: unit.id,
  rarity: null,
  unit_kind: unit.kind,
  role: null,
  role_subtype: null,
  adjust_type: unit.element,
  attack_tag: null,
  stat_profile: unit.kind,
  portrait: `units/portrait/${unit.id}.webp`,
});

export const unitLookups = () => ({
  // The application refuses a data pack whose lookups have another format.
  format: 'dadadureva-unit-lookups-v0.3',
  generated_utc: '2026-11-18T00:00:00Z',
  source_bundles: ['tables'],
  units: Object.fromEntries([
    ...champions.map((champion) => [champion.id, lookupOf(champion)]),
    ...otherUnits.map((unit) => [unit.id, otherLookup(unit)]),
  ]),
});

const slotTerms: Readonly<Record<GearSlot, string>> = {
  weapon: 'ET_WEAPON',
  gloves: 'ET_GLOVES',
  armor: 'ET_ARMOR',
  shoes: 'ET_SHOES',
  necklace: 'ET_NECKLACE',
  ring: 'ET_RING',
};

export const gearName = ({ family, slot }: GearItem) => mannered(word(family), term(slotTerms[slot]));

/** The game's code for a gear model. The part before "_TIER_" is the family, the last word is the slot. */
const modelOf = ({ family, tier, slot }: GearItem): string =>
  `${keyOf(family)}_TIER_${tier}_${slot.toUpperCase()}`;

const grades = ['common', 'uncommon', 'rare', 'unique', 'legendary'];

export const equipSets = () => ({
  items: Object.fromEntries(allGear.map(({ id, set }) => [id, set])),
  sets: Object.fromEntries(
    gearSets.map(({ id, name, pieces, bonus }) => [
      id,
      { name: word(name), needParts: pieces, stats: bonus },
    ]),
  ),
  itemInfo: Object.fromEntries(
    allGear.map((item) => [item.id, { model: modelOf(item), grade: item.grade, tier: item.tier }]),
  ),
  models: Object.fromEntries(allGear.map((item) => [modelOf(item), { name: gearName(item) }])),
  grades: Object.fromEntries(grades.map((grade) => [grade, term(`IG_${grade.toUpperCase()}`)])),
});
