// The tables of the invented game. All other game data, and all invented traffic, is made from them.

export type UnitClass = 'striker' | 'defender' | 'ranger' | 'caster' | 'supporter' | 'assassin';
/**
 * Champions, bosses, minions and Break Skill units share these five. Among the Break Skill units
 * there is exactly one for each element: Lance Array is sun, Mirror Array star, Veil Array moon,
 * Spring Array order and Anchor Array chaos.
 */
export type Element = 'sun' | 'moon' | 'star' | 'order' | 'chaos';
/**
 * The order matters outside this type: `champion` takes its skills in it, and `skillIds` numbers
 * them 1 to 4 in it. A new slot would make `champion` fail to compile, but `skillIds` is not tied
 * to the type and would need its own change.
 */
export type SkillSlot = 'basic' | 'special' | 'hyper' | 'passive';
/**
 * A union has no order at run time. Code that needs the slots as a list, or their places, takes
 * them from `gearSlots`.
 */
export type GearSlot = 'weapon' | 'gloves' | 'armor' | 'shoes' | 'necklace' | 'ring';
/**
 * The grades of gear only. Champions are graded with their own pair, "SR" and "SSR", and the two
 * scales are never compared here.
 */
type Grade = 'uncommon' | 'rare' | 'unique' | 'legendary';
/** Whom a skill is aimed at. */
type Aim = 'enemy_one' | 'enemy_all' | 'ally_one' | 'ally_all' | 'self';
/** The stats that a Champion's sheet shows. Flat stats are in points, all others are fractions. */
export type SheetStat =
  | 'atk'
  | 'hp'
  | 'def'
  | 'spd'
  | 'atk_rate'
  | 'hp_rate'
  | 'def_rate'
  | 'crit_rate'
  | 'crit_dmg'
  | 'eff_rate'
  | 'eff_resist';

// What a team can need of its units

/**
 * One thing that a team can need and that skills can give. `buff` is the status that gives it, `pct` its usual size in
 * percent.
 */
type Need = {
  /**
   * The literal texts of this field become the type `NeedKey`, so renaming one makes each skill
   * that uses the old key fail to compile. Two rows with the same key would not be noticed by the
   * compiler.
   */
  readonly key: string;
  /**
   * The group does not settle whom a need concerns. Sustain, protect and offense are for allies,
   * and weaken, control and dot for enemies, but tempo has both: `gaugeUp` and `spdUp` are for
   * allies, `gaugeDown`, `spdDown` and `cooldownUp` for enemies. Read `side` for that.
   */
  readonly group: 'sustain' | 'protect' | 'offense' | 'tempo' | 'weaken' | 'control' | 'dot';
  /**
   * Tells who receives the effect, even where the skill's own aim says otherwise. Nettle's passive
   * is aimed at "self", yet its bleed lands on an enemy, as the side of `bleed` shows.
   */
  readonly side: 'ally' | 'enemy';
  /**
   * Doubles as the English key into the word tables, so it must match a row there letter for
   * letter. Where a status stands behind the need, the row in `buffs` bears the same name.
   */
  readonly name: string;
  /**
   * The id of a row in `buffs`. It is null where the effect has no status in that table: healing,
   * revival, removing debuffs or buffs, longer cooldowns and longer debuffs. Nothing checks the
   * link at compile time, so a number changed here has to be changed there too.
   */
  readonly buff: number | null;
  /**
   * Signed, and the sign follows the direction of the stat, not whether the effect is welcome:
   * `defDown` has -40, but `dmgTakenUp` has 15 although it harms its target. Null stands for
   * effects without a size, such as a stun. A skill that departs from the usual size says so in
   * its caveats: Olive's Steady Hymn heals 35 where the usual value is 20.
   */
  readonly pct: number | null;
};

/**
 * `as const` keeps every key as a literal type, and `satisfies` checks the rows against `Need`
 * without widening them. With a plain `readonly Need[]` annotation instead, the keys would become
 * ordinary strings, and `NeedKey` would no longer catch a misspelt need in a skill.
 */
export const needs = [
  { key: 'heal', group: 'sustain', side: 'ally', name: 'Healing', buff: null, pct: 20 },
  { key: 'barrier', group: 'sustain', side: 'ally', name: 'Barrier', buff: 1038, pct: 15 },
  { key: 'revive', group: 'sustain', side: 'ally', name: 'Revival', buff: null, pct: 30 },
  { key: 'recoveryUp', group: 'sustain', side: 'ally', name: 'Recovery Up', buff: 1009, pct: 30 },
  { key: 'cleanse', group: 'protect', side: 'ally', name: 'Debuff Removal', buff: null, pct: null },
  { key: 'defUp', group: 'protect', side: 'ally', name: 'DEF Up', buff: 1003, pct: 40 },
  { key: 'damageReduce', group: 'protect', side: 'ally', name: 'Damage Reduction', buff: 1008, pct: 20 },
  { key: 'skillNullify', group: 'protect', side: 'ally', name: 'Skill Nullification', buff: 1040, pct: null },
  { key: 'effectResUp', group: 'protect', side: 'ally', name: 'Effect RES Up', buff: 1007, pct: 30 },
  { key: 'atkUp', group: 'offense', side: 'ally', name: 'ATK Up', buff: 1001, pct: 30 },
  { key: 'critRateUp', group: 'offense', side: 'ally', name: 'Crit Rate Up', buff: 1002, pct: 20 },
  { key: 'critDmgUp', group: 'offense', side: 'ally', name: 'Crit Damage Up', buff: 1004, pct: 30 },
  { key: 'dmgUp', group: 'offense', side: 'ally', name: 'Damage Up', buff: 1006, pct: 15 },
  { key: 'gaugeUp', group: 'tempo', side: 'ally', name: 'Action Gauge Up', buff: 2002, pct: 20 },
  { key: 'spdUp', group: 'tempo', side: 'ally', name: 'SPD Up', buff: 1005, pct: 30 },
  { key: 'gaugeDown', group: 'tempo', side: 'enemy', name: 'Action Gauge Down', buff: 2502, pct: -20 },
  { key: 'spdDown', group: 'tempo', side: 'enemy', name: 'SPD Down', buff: 1505, pct: -30 },
  { key: 'cooldownUp', group: 'tempo', side: 'enemy', name: 'Cooldown Increase', buff: null, pct: null },
  { key: 'defDown', group: 'weaken', side: 'enemy', name: 'DEF Down', buff: 1503, pct: -40 },
  { key: 'atkDown', group: 'weaken', side: 'enemy', name: 'ATK Down', buff: 1501, pct: -25 },
  { key: 'dmgTakenUp', group: 'weaken', side: 'enemy', name: 'Damage Taken Up', buff: 1511, pct: 15 },
  { key: 'effectResDown', group: 'weaken', side: 'enemy', name: 'Effect RES Down', buff: 1509, pct: -30 },
  { key: 'accDown', group: 'weaken', side: 'enemy', name: 'Accuracy Down', buff: 1507, pct: -30 },
  { key: 'recoveryDown', group: 'weaken', side: 'enemy', name: 'Recovery Down', buff: 1513, pct: -50 },
  { key: 'dispel', group: 'weaken', side: 'enemy', name: 'Buff Removal', buff: null, pct: null },
  { key: 'buffBlock', group: 'weaken', side: 'enemy', name: 'Buff Block', buff: 1515, pct: null },
  { key: 'debuffExtend', group: 'weaken', side: 'enemy', name: 'Debuff Extension', buff: null, pct: null },
  { key: 'stun', group: 'control', side: 'enemy', name: 'Stun', buff: 1521, pct: null },
  { key: 'silence', group: 'control', side: 'enemy', name: 'Silence', buff: 1522, pct: null },
  { key: 'sleep', group: 'control', side: 'enemy', name: 'Sleep', buff: 1523, pct: null },
  { key: 'taunt', group: 'control', side: 'enemy', name: 'Taunt', buff: 1524, pct: null },
  { key: 'burn', group: 'dot', side: 'enemy', name: 'Burn', buff: 1531, pct: null },
  { key: 'bleed', group: 'dot', side: 'enemy', name: 'Bleed', buff: 1532, pct: null },
  { key: 'poison', group: 'dot', side: 'enemy', name: 'Poison', buff: 1533, pct: null },
  { key: 'freeze', group: 'dot', side: 'enemy', name: 'Freeze', buff: 1525, pct: null },
] as const satisfies readonly Need[];

/**
 * Derived from the table, so there is no second list to keep in step: adding a row to `needs`
 * makes its key usable in skills at once, and removing a row shows every skill that still depends
 * on it as a type error.
 */
type NeedKey = (typeof needs)[number]['key'];

// Units

/** When a skill gives what a team needs, how likely it does so, and to whom. */
type Caveats = {
  /**
   * A whole number in percent, not a fraction: 75 means 75%. The Champions' skills use values from
   * 25 to 85. An effect without a stated chance leaves the field out.
   */
  readonly chance?: number;
  /**
   * The size of this one effect where it departs from the `pct` of its need, in the same unit and
   * with the same sign. `gaugeDown` usually has -20, so Clover's Verdant Spark writes -10 and
   * Myrtle's Moonlit Rain -25; a positive number would turn the meaning round.
   */
  readonly pct?: number;
  /** How many effects the skill removes, or how many turns it adds. */
  readonly count?: number;
  /**
   * Stands in place of `count` when there is no limit: Linden's Moonlit Verdict removes all buffs,
   * while Alder's Silent Slash removes one. The type allows only true, so the sole way to say no
   * is to leave it out. It has nothing to do with the helper `all`, which sets `wide`.
   */
  readonly all?: true;
  /**
   * Singles out the receiver when the skill's aim does not. Hazel's Iron Shelter is aimed at all
   * allies, but its cleanse goes to the one with low HP. "revived" refers to another effect of the
   * same skill: Rowan's Radiant Return gives its barrier to the ally that it has just brought
   * back.
   */
  readonly pick?: 'highAtk' | 'lowHp' | 'random' | 'revived' | 'attacker';
  /**
   * Records only that a condition exists, not which one. Code that reads it can mark the effect as
   * not always available but cannot test the condition.
   */
  readonly conditional?: true;
  /**
   * Not limited to passives: Elm's hyper skill, Piercing Verdict, carries it for its stun as well.
   */
  readonly onCrit?: true;
  readonly nova?: true;
  readonly start?: true;
  readonly stars?: 1 | 2 | 3;
  /**
   * Only Champions made with `blooming` use this. When an effect differs between the forms, the
   * skill lists it twice: Jasmine's Swift Stab has a sleep with chance 60 for "base" and one
   * without a stated chance for "bloom". The two are alternatives, so code that counts or adds up
   * effects must choose a form first.
   */
  readonly form?: 'base' | 'bloom';
};

/**
 * The caveats lie flat beside the other fields instead of in an object of their own, so an effect
 * without any caveat has just the three fields below.
 */
export type Effect = Caveats & {
  /**
   * Only the key is stored. The side, the status and the usual size come from the matching row of
   * `needs`, so a change there reaches every skill with this need.
   */
  readonly need: NeedKey;
  /**
   * Says whether this effect reaches the whole side, separately for each effect. It can differ
   * from the skill's aim in both directions: Nettle's Thorned Shelter is aimed at all allies but
   * reduces damage for one, and Iris's passive is aimed at "self" but raises the gauge of all
   * allies.
   */
  readonly wide: boolean;
  /**
   * Null where no duration applies: for immediate effects such as healing or a gauge change, and
   * for most passives. It is not a rule for passives, though: Formal Alder's Moonlit Fortune gives
   * its speed for 1 turn.
   */
  readonly turns: number | null;
};

/**
 * The name has to be a manner and a move, each with its row in the word tables, as `skillName`
 * splits it at the space. It does not identify a skill: Juniper and Gravemaw both have a Crushing
 * Blow, one with a stun and one without effects. `effects` may be empty.
 */
export type Skill = { readonly name: string; readonly aim: Aim; readonly effects: readonly Effect[] };

/**
 * Everything that sets one Champion apart. The ids of skills and of the unique potential are not
 * stored here but computed from `id`.
 */
export type Champion = {
  /**
   * Other ids are built from it, so changing it moves them all: 1001 gives the skills 100101 to
   * 100104 and the unique potential 31001. With four digits the potential stays between 30000 and
   * 39999, apart from the board's 20001 to 20008 and the trajectories from 40001 up.
   */
  readonly id: number;
  /**
   * Not unique. Alder is both 1001 and 1054, Clover both 1003 and 1045, so a lookup by name alone
   * may find the wrong one; use the id, or the name together with the title.
   */
  readonly name: string;
  /**
   * Null only for the first Alder, 1001. Code that builds a full name has to handle that case, or
   * it will print an empty title.
   */
  readonly title: string | null;
  /**
   * Belongs to the id and not to the character: Clover is a caster as 1003 and a defender as 1045,
   * and the element differs as well.
   */
  readonly class: UnitClass;
  readonly element: Element;
  readonly grade: 'SR' | 'SSR';
  /** Speed at level 1. Only gear, sets and potentials change it. */
  readonly speed: number;
  /** The Champion has a second form after Stellar Blooming. */
  readonly bloom: boolean;
  /**
   * Keyed by slot, so code asks for `skills.hyper` and does not depend on a position. To pair a
   * skill with its id, walk the slots in the order that `skillIds` states.
   */
  readonly skills: Readonly<Record<SkillSlot, Skill>>;
};

/**
 * Makes an effect on a single unit. The caveats are spread into the result, so `one('defDown', 1,
 * { chance: 50 })` becomes need "defDown", wide false, turns 1 and chance 50. `Caveats` has none
 * of the first three fields, so a well-typed call cannot overwrite them. An effect that has
 * caveats but no duration must pass null for the turns explicitly.
 */
const one = (need: NeedKey, turns: number | null = null, caveats: Caveats = {}): Effect => ({
  need,
  wide: false,
  turns,
  ...caveats,
});
/**
 * The counterpart of `one` for an effect on the whole side; only `wide` differs. Which side that
 * is follows from the need, so `all('taunt', 1)` concerns all enemies and `all('barrier', 2)` all
 * allies.
 */
const all = (need: NeedKey, turns: number | null = null, caveats: Caveats = {}): Effect => ({
  need,
  wide: true,
  turns,
  ...caveats,
});
/**
 * The five helpers from here on differ only in the aim that they set. Effects are rest arguments,
 * so a skill without any, such as a boss's plain blow, gets an empty list and not undefined.
 */
const strike = (name: string, ...effects: Effect[]): Skill => ({ name, aim: 'enemy_one', effects });
/**
 * Setting the aim does not make the effects wide. Each effect has to be built with `all` as well,
 * as every sweep in these tables does.
 */
const sweep = (name: string, ...effects: Effect[]): Skill => ({ name, aim: 'enemy_all', effects });
/**
 * For skills aimed at a single ally; only Rowan has them. Who that ally is can be told by the
 * `pick` of the effects.
 */
const grace = (name: string, ...effects: Effect[]): Skill => ({ name, aim: 'ally_one', effects });
/**
 * Its effects need not all be wide: Formal Alder's Moonlit Hymn raises the gauge of all allies but
 * the attack of just the one with the highest attack.
 */
const aid = (name: string, ...effects: Effect[]): Skill => ({ name, aim: 'ally_all', effects });
/**
 * Used for every passive. The aim is "self" even if the effects reach allies or enemies, so judge
 * a passive by the `wide` of its effects and the `side` of their needs, not by its aim.
 */
const trait = (name: string, ...effects: Effect[]): Skill => ({ name, aim: 'self', effects });

/**
 * Lets the table below give one Champion in a few lines without field names. The price is that the
 * four skills are told apart by position alone: all have the type `Skill`, so swapping special and
 * hyper would compile and give both the wrong id. `bloom` is false here and only `blooming` sets
 * it.
 */
const champion = (
  id: number,
  name: string,
  title: string | null,
  unitClass: UnitClass,
  element: Element,
  grade: Champion['grade'],
  speed: number,
  basic: Skill,
  special: Skill,
  hyper: Skill,
  passive: Skill,
): Champion => ({
  id,
  name,
  title,
  class: unitClass,
  element,
  grade,
  speed,
  bloom: false,
  skills: { basic, special, hyper, passive },
});

/**
 * Wraps a finished Champion instead of adding one more argument to a long list. The copy is
 * shallow, which means that the skills are shared with the original object; that does no harm as
 * long as nobody changes them. The parameter hides the function `champion` inside this body.
 */
const blooming = (champion: Champion): Champion => ({ ...champion, bloom: true });

/** All playable Champions: first the 32 that the sample history plays with, then the eight that can Bloom. */
// biome-ignore format: one skill a line reads as a table
export const champions: readonly Champion[] = [
  champion(1001, 'Alder', null, 'striker', 'moon', 'SSR', 100,
    strike('Moonlit Slash', one('defDown', 1, { chance: 50 })),
    strike('Silent Slash', one('dispel', null, { count: 1 })),
    sweep('Moonlit Tempest', all('defDown', 2, { chance: 75 })),
    trait('Silent Resolve', one('critDmgUp', null, { conditional: true }))),
  champion(1002, 'Briar', 'Warden of the Pass', 'ranger', 'chaos', 'SR', 104,
    strike('Thorned Arrow', one('bleed', 2, { chance: 50 })),
    strike('Crimson Arrow', one('recoveryDown', 2)),
    sweep('Thorned Rain', all('bleed', 2, { chance: 75 })),
    trait('Crimson Instinct', one('critRateUp', null))),
  champion(1003, 'Clover', 'Spring', 'caster', 'star', 'SSR', 98,
    strike('Verdant Spark', one('gaugeDown', null, { chance: 50, pct: -10 })),
    sweep('Verdant Bloom', all('spdDown', 2, { chance: 60 })),
    sweep('Radiant Tempest', all('dmgTakenUp', 2)),
    trait('Verdant Fortune', one('gaugeUp', null, { onCrit: true, pct: 15 }))),
  champion(1005, 'Dahlia', 'Lady of Cinders', 'caster', 'sun', 'SSR', 96,
    strike('Burning Spark', one('burn', 1, { chance: 50 })),
    sweep('Burning Wave', all('burn', 2, { chance: 75 })),
    sweep('Golden Tempest', all('debuffExtend', null, { count: 1, conditional: true })),
    trait('Burning Resolve', one('dmgUp', null, { conditional: true }))),
  champion(1008, 'Elm', 'Last of the Rangers', 'ranger', 'order', 'SR', 106,
    strike('Steady Arrow', one('accDown', 1, { chance: 40 })),
    strike('Piercing Arrow', one('defDown', 2)),
    strike('Piercing Verdict', one('stun', 1, { onCrit: true })),
    trait('Steady Instinct', one('critRateUp', null, { start: true }))),
  champion(1009, 'Fern', 'Shield of the Grove', 'defender', 'star', 'SR', 92,
    strike('Verdant Blow', one('taunt', 1, { chance: 50 })),
    aid('Verdant Shelter', all('barrier', 2), all('defUp', 2)),
    sweep('Iron Challenge', all('taunt', 1, { chance: 85 })),
    trait('Iron Root', one('damageReduce', null))),
  champion(1010, 'Gentian', 'Blade at Dusk', 'striker', 'chaos', 'SR', 103,
    strike('Shadowed Slash', one('atkDown', 1, { chance: 50 })),
    strike('Crimson Slash', one('bleed', 2)),
    strike('Shadowed Verdict', one('recoveryDown', 2)),
    trait('Crimson Resolve', one('atkUp', null, { conditional: true }))),
  champion(1011, 'Hazel', 'Keeper of the Gate', 'defender', 'order', 'SSR', 94,
    strike('Iron Blow', one('atkDown', 2, { chance: 60 })),
    aid('Iron Shelter', all('damageReduce', 2), one('cleanse', null, { count: 1, pick: 'lowHp' })),
    aid('Golden Shelter', all('skillNullify', 1), all('effectResUp', 2)),
    trait('Steady Root', one('defUp', null))),
  champion(1013, 'Iris', 'Voice of Dawn', 'supporter', 'sun', 'SSR', 112,
    strike('Radiant Spark', one('atkDown', 1, { chance: 40 })),
    aid('Radiant Hymn', all('atkUp', 2), all('gaugeUp', null)),
    aid('Golden Hymn', all('critRateUp', 2), all('spdUp', 2)),
    trait('Radiant Fortune', all('gaugeUp', null, { start: true, pct: 10 }))),
  champion(1014, 'Juniper', 'Hammer of the North', 'striker', 'order', 'SR', 97,
    strike('Frozen Blow', one('freeze', 1, { chance: 35 })),
    strike('Crushing Blow', one('stun', 1, { chance: 60 })),
    sweep('Frozen Wave', all('freeze', 2, { chance: 60 })),
    trait('Frozen Resolve', one('dmgUp', null, { onCrit: true }))),
  champion(1015, 'Linden', 'Whisper in the Leaves', 'assassin', 'moon', 'SSR', 118,
    strike('Silent Stab', one('bleed', 1, { chance: 50 })),
    strike('Shadowed Stab', one('silence', 1, { chance: 75 })),
    strike('Moonlit Verdict', one('dispel', null, { all: true })),
    trait('Silent Instinct', one('gaugeUp', null, { onCrit: true, pct: 30 }))),
  champion(1016, 'Maple', 'Red Vanguard', 'striker', 'sun', 'SSR', 101,
    strike('Burning Slash', one('burn', 1, { chance: 50 })),
    sweep('Crimson Wave', all('defDown', 1, { chance: 60 })),
    strike('Burning Verdict', one('dmgTakenUp', 2)),
    trait('Burning Instinct', one('atkUp', null, { start: true }))),
  champion(1017, 'Myrtle', 'Eye of the Tower', 'ranger', 'moon', 'SSR', 108,
    strike('Moonlit Arrow', one('spdDown', 1, { chance: 50 })),
    strike('Silent Arrow', one('buffBlock', 2, { chance: 75 })),
    sweep('Moonlit Rain', all('gaugeDown', null, { pct: -25 })),
    trait('Moonlit Instinct', one('critDmgUp', null))),
  champion(1018, 'Nettle', 'Wall of Thorns', 'defender', 'chaos', 'SR', 93,
    strike('Thorned Blow', one('poison', 2, { chance: 50 })),
    aid('Thorned Shelter', all('defUp', 2), one('damageReduce', 2, { pick: 'lowHp' })),
    sweep('Thorned Challenge', all('taunt', 1, { chance: 75 }), all('poison', 2, { chance: 50 })),
    trait('Thorned Root', one('bleed', 1, { pick: 'attacker', conditional: true }))),
  champion(1019, 'Olive', 'Bringer of Truce', 'supporter', 'order', 'SSR', 110,
    strike('Steady Spark', one('buffBlock', 1, { chance: 35 })),
    aid('Verdant Hymn', all('heal'), all('cleanse', null, { count: 1 })),
    aid('Steady Hymn', all('heal', null, { pct: 35 }), all('effectResUp', 2)),
    trait('Verdant Root', one('heal', null, { pick: 'lowHp', conditional: true, pct: 10 }))),
  champion(1021, 'Poppy', 'Keeper of Dreams', 'caster', 'moon', 'SSR', 102,
    strike('Dreaming Spark', one('accDown', 1, { chance: 50 })),
    strike('Dreaming Whisper', one('sleep', 1, { chance: 85 })),
    sweep('Dreaming Wave', all('sleep', 1, { chance: 50 }), all('atkDown', 2, { chance: 75 })),
    trait('Dreaming Fortune', one('effectResDown', 2, { conditional: true }))),
  champion(1023, 'Quince', 'Reader of Storms', 'caster', 'chaos', 'SR', 99,
    strike('Stormy Spark', one('stun', 1, { chance: 25 })),
    sweep('Stormy Wave', all('effectResDown', 2, { chance: 75 })),
    sweep('Stormy Tempest', all('stun', 1, { chance: 40 })),
    trait('Stormy Resolve', one('dmgUp', null, { nova: true, pct: 25 }))),
  champion(1024, 'Rowan', 'Healer of the Vale', 'supporter', 'star', 'SR', 107,
    grace('Gentle Touch', one('heal', null, { pick: 'lowHp' })),
    aid('Gentle Hymn', all('heal', null, { pct: 25 }), all('recoveryUp', 2)),
    grace('Radiant Return', one('revive', null, { pct: 50 }), one('barrier', 2, { pick: 'revived' })),
    trait('Gentle Fortune', one('cleanse', null, { count: 1, pick: 'random' }))),
  champion(1025, 'Saffron', 'Golden Lance', 'striker', 'sun', 'SR', 99,
    strike('Golden Lance', one('defDown', 1, { chance: 40 })),
    strike('Piercing Lance', one('burn', 2)),
    sweep('Golden Wave', all('atkDown', 2, { chance: 60 })),
    trait('Golden Resolve', one('critDmgUp', null, { conditional: true }))),
  champion(1027, 'Sorrel', 'Swift of the Steppe', 'ranger', 'star', 'SR', 114,
    strike('Swift Arrow', one('gaugeDown', null, { chance: 50, pct: -15 })),
    strike('Swift Volley', one('spdDown', 2)),
    sweep('Swift Rain', all('spdDown', 2, { chance: 60 })),
    trait('Swift Instinct', one('spdUp', null, { start: true }))),
  champion(1029, 'Tansy', 'Bitter Remedy', 'assassin', 'chaos', 'SSR', 113,
    strike('Venomous Stab', one('poison', 2, { chance: 65 })),
    strike('Venomous Kiss', one('recoveryDown', 2), one('poison', 2)),
    sweep('Venomous Rain', all('poison', 3, { chance: 75 }), all('debuffExtend', null, { count: 1 })),
    trait('Venomous Instinct', one('dmgUp', null, { conditional: true }))),
  champion(1030, 'Thistle', 'Knife of the Court', 'assassin', 'order', 'SR', 116,
    strike('Thorned Stab', one('bleed', 2, { chance: 50 })),
    strike('Piercing Stab', one('cooldownUp', null, { count: 1, chance: 75 })),
    strike('Thorned Verdict', one('buffBlock', 2)),
    trait('Shadowed Instinct', one('critRateUp', null, { pct: 15 }))),
  champion(1033, 'Violet', 'Duellist of the Stars', 'striker', 'star', 'SSR', 109,
    strike('Starlit Slash', one('spdDown', 1, { chance: 50 })),
    strike('Swift Slash', one('dispel', null, { count: 2 })),
    strike('Starlit Verdict', one('stun', 1, { chance: 75 })),
    trait('Starlit Resolve', one('atkUp', null, { stars: 2 }))),
  champion(1034, 'Willow', 'Song over Water', 'ranger', 'moon', 'SR', 105,
    strike('Flowing Arrow', one('atkDown', 1, { chance: 50 })),
    sweep('Flowing Volley', all('accDown', 2, { chance: 60 })),
    sweep('Flowing Rain', all('dmgTakenUp', 2, { chance: 75 })),
    trait('Flowing Fortune', one('effectResUp', null))),
  champion(1041, 'Yarrow', 'Old Soldier', 'defender', 'sun', 'SSR', 95,
    strike('Golden Blow', one('taunt', 1, { chance: 50 })),
    aid('Radiant Shelter', all('barrier', 2, { pct: 20 })),
    aid('Burning Shelter', all('damageReduce', 2), all('atkUp', 2, { pct: 15 })),
    trait('Golden Root', one('barrier', null, { start: true, pct: 10 }))),
  champion(1042, 'Aster', 'Chartmaker', 'ranger', 'star', 'SSR', 111,
    strike('Starlit Arrow', one('defDown', 1, { chance: 50 })),
    strike('Starlit Volley', one('dmgTakenUp', 2)),
    sweep('Starlit Rain', all('defDown', 2, { chance: 75 }), all('dispel', null, { count: 1 })),
    trait('Starlit Instinct', one('critDmgUp', null, { stars: 1 }))),
  champion(1044, 'Basil', 'Cook of the Company', 'striker', 'order', 'SR', 98,
    strike('Steady Slash', one('atkDown', 1, { chance: 40 })),
    strike('Iron Slash', one('defDown', 2, { chance: 75 })),
    sweep('Steady Wave', all('accDown', 1, { chance: 60 })),
    trait('Steady Fortune', all('recoveryUp', null, { start: true, pct: 10 }))),
  champion(1045, 'Clover', 'Summer', 'defender', 'sun', 'SSR', 97,
    strike('Radiant Blow', one('spdDown', 1, { chance: 50 })),
    aid('Flowing Shelter', all('barrier', 2), all('recoveryUp', 2)),
    sweep('Flowing Challenge', all('taunt', 1, { chance: 75 })),
    trait('Radiant Root', one('cleanse', null, { count: 1, pick: 'random' }))),
  champion(1049, 'Cypress', 'Mourner of the Isles', 'ranger', 'chaos', 'SSR', 107,
    strike('Shadowed Arrow', one('recoveryDown', 1, { chance: 50 })),
    strike('Shadowed Volley', one('silence', 1, { chance: 75 })),
    sweep('Shadowed Rain', all('buffBlock', 1, { chance: 60 })),
    trait('Shadowed Fortune', one('dmgUp', null, { conditional: true }))),
  champion(1051, 'Heather', 'Heart of the Moor', 'striker', 'moon', 'SSR', 104,
    strike('Stormy Slash', one('gaugeDown', null, { chance: 50, pct: -15 })),
    sweep('Stormy Rain', all('spdDown', 1, { chance: 60 })),
    strike('Stormy Verdict', one('cooldownUp', null, { count: 1 })),
    trait('Moonlit Resolve', one('spdUp', null, { conditional: true }))),
  champion(1053, 'Laurel', 'Uncrowned', 'assassin', 'sun', 'SSR', 117,
    strike('Golden Stab', one('burn', 1, { chance: 50 })),
    strike('Radiant Stab', one('defDown', 2, { chance: 75 })),
    strike('Golden Verdict', one('dispel', null, { count: 2 })),
    trait('Golden Instinct', one('critDmgUp', null, { pct: 20 }))),
  champion(1054, 'Alder', 'Formal', 'supporter', 'moon', 'SSR', 115,
    strike('Moonlit Touch', one('spdDown', 1, { chance: 50 })),
    aid('Moonlit Hymn', all('gaugeUp', null, { pct: 25 }), one('atkUp', 2, { pick: 'highAtk' })),
    aid('Dreaming Hymn', all('critDmgUp', 2), all('cleanse', null, { count: 2 })),
    trait('Moonlit Fortune', all('spdUp', 1, { start: true }))),

  blooming(champion(1060, 'Camellia', 'Winter Court', 'defender', 'moon', 'SSR', 94,
    strike('Moonlit Blow', one('taunt', 1, { chance: 50 })),
    aid('Frozen Shelter', all('barrier', 2), all('effectResUp', 2, { form: 'bloom' })),
    sweep('Frozen Challenge', all('taunt', 1, { chance: 85 })),
    trait('Frozen Root', one('damageReduce', null)))),
  blooming(champion(1061, 'Jasmine', 'Night Market', 'assassin', 'star', 'SSR', 117,
    strike('Starlit Stab', one('poison', 1, { chance: 50 })),
    strike('Swift Stab', one('sleep', 1, { chance: 60, form: 'base' }), one('sleep', 1, { form: 'bloom' })),
    strike('Silent Verdict', one('dispel', null, { count: 2 })),
    trait('Starlit Fortune', one('gaugeUp', null, { onCrit: true })))),
  blooming(champion(1062, 'Larkspur', 'First Flight', 'ranger', 'order', 'SSR', 112,
    strike('Golden Arrow', one('defDown', 1, { chance: 50 })),
    sweep('Piercing Volley', all('atkDown', 2, { chance: 60 })),
    sweep('Golden Rain', all('dmgTakenUp', 2, { form: 'bloom' })),
    trait('Piercing Instinct', one('critRateUp', null)))),
  blooming(champion(1063, 'Lotus', 'Still Water', 'supporter', 'moon', 'SSR', 109,
    strike('Flowing Spark', one('gaugeDown', null, { chance: 50, pct: -10 })),
    aid('Flowing Hymn', all('heal'), all('barrier', 2, { form: 'bloom' })),
    aid('Silent Hymn', all('skillNullify', 1, { form: 'bloom' }), all('defUp', 2)),
    trait('Flowing Root', one('heal', null, { pick: 'lowHp', pct: 10 })))),
  blooming(champion(1064, 'Magnolia', 'Thousandth Spring', 'caster', 'order', 'SSR', 100,
    strike('Steady Whisper', one('effectResDown', 1, { chance: 50 })),
    sweep('Verdant Wave', all('buffBlock', 2, { chance: 60 })),
    sweep('Verdant Tempest', all('silence', 1, { chance: 50, form: 'base' }), all('silence', 1, { chance: 75, form: 'bloom' })),
    trait('Verdant Resolve', one('dmgUp', null)))),
  blooming(champion(1065, 'Marigold', 'Harvest Fire', 'striker', 'sun', 'SSR', 102,
    strike('Golden Slash', one('burn', 1, { chance: 50 })),
    strike('Burning Lance', one('defDown', 2)),
    sweep('Burning Tempest', all('burn', 2), all('recoveryDown', 2, { form: 'bloom' })),
    trait('Golden Fortune', one('atkUp', null)))),
  blooming(champion(1066, 'Peony', 'Empress of Gardens', 'supporter', 'chaos', 'SSR', 108,
    strike('Crimson Touch', one('accDown', 1, { chance: 50 })),
    aid('Crimson Hymn', all('critRateUp', 2), all('critDmgUp', 2, { form: 'bloom' })),
    aid('Crimson Return', all('revive', null, { form: 'bloom' }), all('heal', null, { pct: 30 })),
    trait('Crimson Root', one('recoveryUp', null)))),
  blooming(champion(1067, 'Wisteria', 'Hanging Lantern', 'caster', 'chaos', 'SSR', 103,
    strike('Shadowed Spark', one('burn', 1, { chance: 50 })),
    sweep('Shadowed Wave', all('spdDown', 2, { chance: 75 })),
    sweep('Shadowed Tempest', all('gaugeDown', null, { pct: -30 }), all('stun', 1, { chance: 40, form: 'bloom' })),
    trait('Shadowed Resolve', one('effectResDown', 2, { conditional: true })))),
];

/** The skill ids of a unit in slot order: basic, special, hyper, passive. */
export const skillIds = (unitId: number): readonly [number, number, number, number] => [
  unitId * 100 + 1,
  unitId * 100 + 2,
  unitId * 100 + 3,
  unitId * 100 + 4,
];

/** Units that no player owns: bosses, their minions, and the units that carry the Break Skills. */
type OtherUnit = {
  /**
   * The target of references from other tables: `raids` names bosses and minions by it,
   * `breakSkills` the units that carry them. All of these ids have five or six digits, so they
   * never meet the four-digit ids of Champions.
   */
  readonly id: number;
  /**
   * Needs a row among the unit names in the word tables, just as a Champion's name does.
   */
  readonly name: string;
  /**
   * The "orbital" units are the carriers of the Break Skills; their list of skills is empty, and
   * their skills stand in `breakSkills`. Code that takes a basic skill from every unit has to
   * leave them out.
   */
  readonly kind: 'boss' | 'npc' | 'orbital';
  readonly element: Element;
  readonly speed: number;
  /** Basic, special and hyper; Break Skill units have none. */
  readonly skills: readonly Skill[];
};

// biome-ignore format: one unit a block reads as a table
export const otherUnits: readonly OtherUnit[] = [
  { id: 110011, name: 'Gravemaw', kind: 'boss', element: 'chaos', speed: 120,
    skills: [strike('Crushing Blow'), sweep('Crushing Wave', all('defDown', 2)), sweep('Crushing Tempest', all('stun', 1, { chance: 50 }))] },
  { id: 110031, name: 'Cinder Colossus', kind: 'boss', element: 'sun', speed: 110,
    skills: [strike('Burning Blow', one('burn', 2)), sweep('Burning Wave', all('burn', 2)), sweep('Burning Tempest', all('recoveryDown', 2))] },
  { id: 110081, name: 'Hollow Choir', kind: 'boss', element: 'moon', speed: 130,
    skills: [strike('Silent Spark'), sweep('Silent Wave', all('silence', 1, { chance: 50 })), sweep('Dreaming Tempest', all('sleep', 1, { chance: 50 }))] },
  { id: 105011, name: 'Hollow Chorister', kind: 'npc', element: 'moon', speed: 105,
    skills: [strike('Silent Spark'), strike('Silent Whisper', one('accDown', 2)), strike('Dreaming Whisper', one('sleep', 1, { chance: 40 }))] },
  { id: 10101, name: 'Lance Array', kind: 'orbital', element: 'sun', speed: 100, skills: [] },
  { id: 10102, name: 'Mirror Array', kind: 'orbital', element: 'star', speed: 100, skills: [] },
  { id: 10103, name: 'Veil Array', kind: 'orbital', element: 'moon', speed: 100, skills: [] },
  { id: 10104, name: 'Spring Array', kind: 'orbital', element: 'order', speed: 100, skills: [] },
  { id: 10105, name: 'Anchor Array', kind: 'orbital', element: 'chaos', speed: 100, skills: [] },
];

// Break Skills

/** How many turns the domain of a Break Skill lasts. */
export const domainLength = 5;

/**
 * The skill and its domain are one row here, since they share an id; only their names differ.
 */
export type BreakSkill = {
  readonly id: number;
  readonly unitId: number;
  readonly name: string;
  /**
   * Only Wellspring is for allies; the other four are aimed at enemies.
   */
  readonly target: 'enemies' | 'allies';
  /**
   * This and the next two fields are literal types, which states that all Break Skills are alike
   * in them. A skill with another value would need a wider type here and a further argument in
   * `breakSkill`.
   */
  readonly maxLevel: 10;
  readonly cooldown: 8;
  readonly breakPoints: 3;
  /** The domain deployed by the skill carries the skill's own id. */
  readonly domain: string;
};

/**
 * Adds the three numbers that all Break Skills share, so the rows list only what differs. `name`
 * and `domain` are both strings with the target between them, which keeps them from being swapped
 * unnoticed.
 */
const breakSkill = (
  id: number,
  unitId: number,
  name: string,
  target: BreakSkill['target'],
  domain: string,
): BreakSkill => ({ id, unitId, name, target, maxLevel: 10, cooldown: 8, breakPoints: 3, domain });

/**
 * Do not compute the unit from the skill id: 101, 102 and 105 belong to 10101, 10102 and 10105,
 * but 103 belongs to 10104 and 104 to 10103. Skill names and domain names are rows of the word
 * tables as a whole, and are not put together from manner and move.
 */
export const breakSkills: readonly BreakSkill[] = [
  breakSkill(101, 10101, 'Falling Lance', 'enemies', 'Lance Field'),
  breakSkill(102, 10102, 'Shattered Mirror', 'enemies', 'Mirror Field'),
  breakSkill(103, 10104, 'Wellspring', 'allies', 'Spring Field'),
  breakSkill(104, 10103, 'Twilight Veil', 'enemies', 'Twilight Field'),
  breakSkill(105, 10105, 'Dead Anchor', 'enemies', 'Anchor Field'),
];

// Buffs and debuffs

export type Buff = {
  /**
   * The `buff` of a need points here. The numbers fall into bands, with 1001 to 1045 positive and
   * 1501 to 1533 negative, but the rest follow no such rule: 3001 is negative and 4001 positive.
   */
  readonly id: number;
  /**
   * The prefix is no substitute for `positive`: "BUFF_" and "DEBUFF_" agree with it, but "EFFECT_"
   * stands before both a positive and a negative row.
   */
  readonly strId: string;
  readonly name: string;
  /**
   * Whether the status favours the unit that bears it. Toughness Broken is therefore false, though
   * the team fighting that unit wants it.
   */
  readonly positive: boolean;
  /**
   * Marks special behaviour, and is an empty list for a plain change of stats. Similar statuses
   * can differ: Stun and Sleep carry "noPreemptiveDefend", Freeze and Silence do not. The two
   * gauge effects carry "hide".
   */
  readonly flags: readonly string[];
};

/**
 * The flags are rest arguments, so a row without flags still gets a list, and callers can use
 * `flags.includes` without testing for undefined.
 */
const buff = (id: number, strId: string, name: string, positive: boolean, ...flags: string[]): Buff => ({
  id,
  strId,
  name,
  positive,
  flags,
});

/**
 * Has to contain every id that `needs` refers to, which the compiler does not check. The reverse
 * does not hold: True Aim, Last Stand, Toughness Broken and others stand here although no need
 * points to them.
 */
export const buffs: readonly Buff[] = [
  buff(1001, 'BUFF_ATK_UP', 'ATK Up', true),
  buff(1002, 'BUFF_CRIT_RATE_UP', 'Crit Rate Up', true),
  buff(1003, 'BUFF_DEF_UP', 'DEF Up', true),
  buff(1004, 'BUFF_CRIT_DAMAGE_UP', 'Crit Damage Up', true),
  buff(1005, 'BUFF_SPD_UP', 'SPD Up', true),
  buff(1006, 'BUFF_DAMAGE_UP', 'Damage Up', true),
  buff(1007, 'BUFF_EFFECT_RES_UP', 'Effect RES Up', true),
  buff(1008, 'BUFF_DAMAGE_REDUCE', 'Damage Reduction', true),
  buff(1009, 'BUFF_RECOVERY_UP', 'Recovery Up', true),
  buff(1021, 'BUFF_TRUE_AIM', 'True Aim', true, 'forceHit'),
  buff(1022, 'BUFF_WEAK_SPOT', 'Weak Spot', true, 'forceCritical'),
  buff(1023, 'BUFF_PHANTOM', 'Phantom', true, 'forceEvade'),
  buff(1038, 'BUFF_BARRIER', 'Barrier', true, 'barrier'),
  buff(1040, 'BUFF_SKILL_NULLIFY', 'Skill Nullification', true, 'invincible'),
  buff(1041, 'BUFF_LAST_STAND', 'Last Stand', true, 'immortal'),
  buff(1045, 'BUFF_DAMAGE_BREAK', 'Damage Break', true, 'damageBreak'),
  buff(1501, 'DEBUFF_ATK_DOWN', 'ATK Down', false),
  buff(1503, 'DEBUFF_DEF_DOWN', 'DEF Down', false),
  buff(1505, 'DEBUFF_SPD_DOWN', 'SPD Down', false),
  buff(1507, 'DEBUFF_ACC_DOWN', 'Accuracy Down', false),
  buff(1509, 'DEBUFF_EFFECT_RES_DOWN', 'Effect RES Down', false),
  buff(1511, 'DEBUFF_DAMAGE_TAKEN_UP', 'Damage Taken Up', false),
  buff(1513, 'DEBUFF_RECOVERY_DOWN', 'Recovery Down', false),
  buff(1515, 'DEBUFF_BUFF_BLOCK', 'Buff Block', false),
  buff(1517, 'DEBUFF_DULLED', 'Dulled Edge', false, 'forceNonCritical'),
  buff(1521, 'DEBUFF_STUN', 'Stun', false, 'noPreemptiveDefend'),
  buff(1522, 'DEBUFF_SILENCE', 'Silence', false),
  buff(1523, 'DEBUFF_SLEEP', 'Sleep', false, 'noPreemptiveDefend'),
  buff(1524, 'DEBUFF_TAUNT', 'Taunt', false),
  buff(1525, 'DEBUFF_FREEZE', 'Freeze', false),
  buff(1531, 'DEBUFF_BURN', 'Burn', false),
  buff(1532, 'DEBUFF_BLEED', 'Bleed', false),
  buff(1533, 'DEBUFF_POISON', 'Poison', false),
  buff(2002, 'EFFECT_GAUGE_UP', 'Action Gauge Up', true, 'hide'),
  buff(2502, 'EFFECT_GAUGE_DOWN', 'Action Gauge Down', false, 'hide'),
  buff(3001, 'STATE_TOUGHNESS_BROKEN', 'Toughness Broken', false, 'noPreemptiveDefend'),
  buff(4001, 'BUFF_OMEGA_PROTOCOL', 'Omega Protocol', true),
];

// Gear

export type GearSet = {
  /**
   * Becomes the thousands in a nine-digit gear id, so set 5 adds 5000. The ids must also run from
   * 1 without gaps, since `accessories` computes them by counting.
   */
  readonly id: number;
  readonly name: string;
  /** The word that the names of the set's gear begin with, such as "Comet" in "Comet Weapon". */
  readonly family: string;
  /**
   * With six slots, a set of four leaves room for one set of two, and three sets of two fill all
   * slots. The Speed, Attack and Ruin Sets are the ones of four.
   */
  readonly pieces: 2 | 4;
  /**
   * A list because a set may raise several stats, as the Ruin Set does. The unit depends on the
   * stat: 18 for `spd` is in points, while 0.15 for `def_rate` is 15%. The `pct` of skills counts
   * differently, with 15 for 15%, so the two must not be added without converting.
   */
  readonly bonus: readonly { readonly stat: SheetStat; readonly value: number }[];
  /** The last three digits of the gear's ids, by slot. Five sets have those of the sample history's `FIXTURE_SETS`. */
  readonly digits: readonly [number, number, number, number, number, number];
};

// biome-ignore format: one set a line reads as a table
export const gearSets: readonly GearSet[] = [
  { id: 1, name: 'Speed Set', family: 'Comet', pieces: 4, bonus: [{ stat: 'spd', value: 18 }], digits: [309, 310, 311, 312, 325, 361] },
  { id: 2, name: 'Defense Set', family: 'Anvil', pieces: 2, bonus: [{ stat: 'def_rate', value: 0.15 }], digits: [313, 314, 315, 316, 334, 370] },
  { id: 3, name: 'Hit Set', family: 'Beacon', pieces: 2, bonus: [{ stat: 'eff_rate', value: 0.15 }], digits: [317, 318, 319, 320, 343, 379] },
  { id: 4, name: 'Resistance Set', family: 'Drifter', pieces: 2, bonus: [{ stat: 'eff_resist', value: 0.15 }], digits: [321, 322, 323, 324, 352, 388] },
  { id: 5, name: 'Attack Set', family: 'Ember', pieces: 4, bonus: [{ stat: 'atk_rate', value: 0.25 }], digits: [962, 963, 964, 965, 970, 988] },
  { id: 6, name: 'Life Set', family: 'Fathom', pieces: 2, bonus: [{ stat: 'hp_rate', value: 0.15 }], digits: [401, 402, 403, 404, 405, 406] },
  { id: 7, name: 'Critical Set', family: 'Glint', pieces: 2, bonus: [{ stat: 'crit_rate', value: 0.1 }], digits: [411, 412, 413, 414, 415, 416] },
  { id: 8, name: 'Ruin Set', family: 'Harrow', pieces: 4, bonus: [{ stat: 'crit_dmg', value: 0.3 }, { stat: 'atk_rate', value: 0.05 }], digits: [421, 422, 423, 424, 425, 426] },
];

/**
 * The order is part of the data. A slot's index picks its entry in a set's `digits`, and the index
 * plus one is a digit of the gear id, so reordering would change the ids. `satisfies` rejects an
 * unknown slot but does not notice if one is left out.
 */
export const gearSlots = [
  'weapon',
  'gloves',
  'armor',
  'shoes',
  'necklace',
  'ring',
] as const satisfies GearSlot[];

export type GearItem = {
  /**
   * The same piece can appear under two ids, a nine-digit one in `gear` and a six-digit one in
   * `olderGear`. To compare pieces across the two lists, use set, slot and tier.
   */
  readonly id: number;
  /**
   * Read the slot from here rather than from the id: only the nine-digit ids contain it as a
   * digit.
   */
  readonly slot: GearSlot;
  /**
   * The `id` of the set, which starts at 1, and not its index in `gearSets`.
   */
  readonly set: number;
  readonly tier: 1 | 2;
  /**
   * Cannot be derived from the tier alone: tier 2 is legendary in `gear`, but the festival
   * accessories are tier 2 and rare.
   */
  readonly grade: Grade;
  /**
   * Copied from the set for ordinary gear. The accessories are all "Festival" whichever set they
   * count towards, so the family does not always tell the set.
   */
  readonly family: string;
};

/** The nine-digit id of a piece of gear, as captures contain it. Its digits tell the grade, the slot and the set. */
export const gearId = (set: GearSet, slot: GearSlot, tier: 1 | 2): number => {
  // Counts from 0: weapon is 0 and ring is 5. All six slots are in the list, so the -1 for an
  // unknown entry cannot occur with a well-typed slot.
  const place = gearSlots.indexOf(slot);
  // Each part fills its own digits, so nothing may outgrow its place: the last three stay below
  // 1000, and the set times 1000 below ten million. For the armor of set 5 in tier 2, `place` is
  // 2, and 400,000,000 + 30,000,000 + 5,000 + 964 gives 430005964. In tier 1 the id begins with 3
  // instead. The fallback to 0 is not reached, because each set has six entries for the six slots.
  return (tier + 2) * 100_000_000 + (place + 1) * 10_000_000 + set.id * 1000 + (set.digits[place] ?? 0);
};

/**
 * Without `as const` the elements would be plain numbers, which neither `gearId` nor `GearItem`
 * accepts as a tier.
 */
const tiers = [1, 2] as const;

/** The pieces that captures carry, with nine-digit ids. */
export const gear: readonly GearItem[] = gearSets.flatMap((set) =>
  gearSlots.flatMap((slot) =>
    tiers.map((tier): GearItem => {
      // This rule covers only the pieces built from the sets: tier 1 is unique and tier 2
      // legendary. The accessories state their grade themselves.
      const grade = tier === 1 ? 'unique' : 'legendary';
      // The list runs by set, then slot, then tier, which makes 8 × 6 × 2 = 96 pieces, beginning
      // with 310001309 and 410001309. `olderGear` keeps that order but only the last three digits
      // of the id, turning these two into 800309 and 900309. So a set's `digits` must be unique
      // across all sets and slots: if two pieces of one tier shared them, their older ids would be
      // equal.
      return { id: gearId(set, slot, tier), slot, set: set.id, tier, grade, family: set.family };
    }),
  ),
);

/**
 * The same pieces with the older six-digit ids, which the sample history uses. The last three digits are the same as in
 * the newer ids.
 */
export const olderGear: readonly GearItem[] = gear.map((item) => ({
  ...item,
  id: (item.tier + 7) * 100_000 + (item.id % 1000),
}));

/**
 * Sixteen festival accessories, two for each set. Their ids do not tell the slot, so it is the one that
 * `slotOfEquipId` lists for them: in each pair a necklace, then a ring, but the last piece of all is a necklace too.
 */
export const accessories: readonly GearItem[] = Array.from({ length: 16 }, (_, place) => ({
  id: 901172 + place,
  slot: place % 2 === 0 || place === 15 ? 'necklace' : 'ring',
  set: 1 + Math.floor(place / 2),
  tier: 2,
  grade: 'rare',
  family: 'Festival',
}));

// Potentials

export type Potential = {
  readonly id: number;
  /**
   * Not unique among the unique potentials, whose names are made from the Champion's name: 31001
   * and 31054 are both "Oath of Alder". Use the id to tell them apart.
   */
  readonly name: string;
  /**
   * Set to "normal" by `potential`, and overwritten with "unique" for those tied to one Champion.
   */
  readonly type: 'normal' | 'unique';
  /**
   * Null only for the unique potentials, which fall into none of the four categories. Code that
   * groups by category has to give them a place of their own.
   */
  readonly category: 'offensive' | 'defensive' | 'stat' | 'stat_special' | null;
  /**
   * Null for potentials that are open to all Champions. For a unique one it is the owner's id,
   * which is also the potential's id less 30,000: 31010 belongs to 1010.
   */
  readonly unitId: number | null;
  /**
   * Five for the board potentials and one for all others. What a potential adds is its `perLevel`
   * times the level reached, so Sharp Eye at its full five levels gives 5 × 0.008 = 0.04, or 4%
   * crit rate.
   */
  readonly levels: number;
  /** What each level adds to a Champion's stats. */
  readonly perLevel: Readonly<Partial<Record<SheetStat, number>>>;
  /** Whether the potential does something in battle, besides or instead of raising stats. */
  readonly combat: boolean;
  /** The stats that it raises but that no sheet can show. */
  readonly unsupported: readonly string[];
};

/**
 * Builds a normal potential. `uniquePotentials` spreads the result and then writes its own type,
 * owner and unsupported stats; those fields have to come after the spread, or the defaults from
 * here would win. An empty `perLevel` together with `combat` true describes a potential that acts
 * in battle only, such as Second Wind.
 */
const potential = (
  id: number,
  name: string,
  category: Potential['category'],
  levels: number,
  perLevel: Potential['perLevel'],
  combat = false,
): Potential => ({
  id,
  name,
  type: 'normal',
  category,
  unitId: null,
  levels,
  perLevel,
  combat,
  unsupported: [],
});

/** The potentials that every Champion has, with five levels each. */
export const boardPotentials: readonly Potential[] = [
  potential(20001, 'Keen Edge', 'stat', 5, { atk_rate: 0.01 }),
  potential(20002, 'Deep Breath', 'stat', 5, { hp_rate: 0.01 }),
  potential(20003, 'Thick Bark', 'stat', 5, { def_rate: 0.01 }),
  potential(20004, 'Sharp Eye', 'stat_special', 5, { crit_rate: 0.008 }),
  potential(20005, 'Hard Lesson', 'stat_special', 5, { crit_dmg: 0.015 }),
  potential(20006, 'Firm Hand', 'stat_special', 5, { eff_rate: 0.01 }),
  potential(20007, 'Clear Mind', 'stat_special', 5, { eff_resist: 0.01 }),
  potential(20008, 'Second Wind', 'defensive', 5, {}, true),
];

/** The trajectories, of which each build has one at most. */
export const trajectories: readonly Potential[] = [
  potential(40001, 'Rising Arc I', 'offensive', 1, { atk_rate: 0.02 }, true),
  potential(40002, 'Rising Arc II', 'offensive', 1, { crit_rate: 0.02 }, true),
  potential(40003, 'Rising Arc III', 'offensive', 1, { crit_dmg: 0.04 }, true),
  potential(40101, 'Sheltered Arc I', 'defensive', 1, { hp_rate: 0.02 }, true),
  potential(40102, 'Sheltered Arc II', 'defensive', 1, { def_rate: 0.02 }, true),
  potential(40200, 'Swift Arc', 'stat_special', 1, { spd: 3 }),
  potential(40300, 'Patient Arc', 'stat_special', 1, { eff_resist: 0.03 }),
  potential(41001, 'Far Arc I', 'stat', 1, { eff_rate: 0.03 }),
  potential(41002, 'Far Arc II', 'stat', 1, {}, true),
  potential(41004, 'Final Arc', 'offensive', 1, { atk_rate: 0.03, hp_rate: 0.03 }, true),
];

/** The potential that only this Champion has. Gentian's adds a percentage of speed, which no sheet can show. */
export const uniquePotentials: readonly Potential[] = champions.map(({ id, name }) => ({
  ...potential(30_000 + id, `Oath of ${name}`, null, 1, {}, true),
  type: 'unique',
  unitId: id,
  unsupported: id === 1010 ? ['NST_NV_RATE_TURN_SPEED'] : [],
}));

// Ranked tiers and boss raids

export type TierRow = { readonly tier: string; readonly division: number; readonly scoreMin: number };

/**
 * Each row is a tier and the lowest score of each of its divisions, rising from left to right and
 * from row to row. `rankedTiers` numbers divisions downwards from the count of floors: bronze has
 * six, so 0 opens division 6 and 150 division 1, while gold's 650 opens division 2 and eternium
 * has only division 1. Another floor in a row thus renumbers the ones before it. `rotationBanFrom`
 * repeats one of these tier names as plain text, so rename both together.
 */
const floors: readonly (readonly [tier: string, ...floors: number[]])[] = [
  ['bronze', 0, 25, 50, 75, 100, 150],
  ['silver', 200, 300, 400],
  ['gold', 500, 650, 800],
  ['platinum', 1000, 1200, 1400],
  ['diamond', 1600, 1900, 2200],
  ['master', 2400, 2700, 3000],
  ['grandMaster', 3200, 3500, 3800],
  ['eternium', 4000],
];

/** The tiers and divisions of ranked play, the lowest first. */
export const rankedTiers: readonly TierRow[] = floors.flatMap(([tier, ...scores]) =>
  scores.map((scoreMin, place) => ({ tier, division: scores.length - place, scoreMin })),
);

/** From this tier on, the Champions on the weekly rotation list fight weakened. */
export const rotationBanFrom = 'platinum';

/**
 * One row for each boss fight of a season. The steps are not listed, because `raidBattleId`
 * derives their ids from the group.
 */
type Raid = {
  /**
   * The raid's own id and the stem of its battle ids: group 10543 has the battles 1054301, 1054302
   * and 1054303. The step takes two digits, so dividing by 100 and rounding down gives the group
   * back.
   */
  readonly group: number;
  /**
   * Shared by several raids: 1021 has two. Find a raid by its group, not by its season.
   */
  readonly season: number;
  /**
   * The id of a row in `otherUnits` of the kind "boss". The type is a plain number, so a wrong id
   * would not show at compile time.
   */
  readonly boss: number;
  /**
   * Null when the boss fights alone. Only the raid of Hollow Choir, 110081, has a minion, the unit
   * 105011 from `otherUnits`.
   */
  readonly minion: number | null;
};

/**
 * Sorted by group. The boss ids do not rise along with it, as 110081 comes before 110031, so do
 * not infer a boss from its place in the list.
 */
export const raids: readonly Raid[] = [
  { group: 10543, season: 1021, boss: 110011, minion: null },
  { group: 10544, season: 1021, boss: 110081, minion: 105011 },
  { group: 10545, season: 1022, boss: 110031, minion: null },
];

/** The battle id of a raid's step, 1 to 3. */
export const raidBattleId = (group: number, step: number): number => group * 100 + step;

/**
 * A single limit for all raids and steps, which is why `Raid` has no field for it. It counts
 * turns, as `domainLength` does.
 */
export const raidTurnLimit = 30;
