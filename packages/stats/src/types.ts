// The records of the stat sheets: the catalog they are computed from, the observed unit, the sheet and what is shown of it.
import type { JourneyKey, SheetStat } from '@orvane/shared';

export type { JourneyKey, SheetStat };

// ---- The stat catalog, as its file holds it. ----

/** The stats that have growth, rates and ranked scales. */
export type BaseStat = 'atk' | 'hp' | 'def';
export type BaseTriple = Record<BaseStat, number>;

/** `type` is a sheet stat or one of the rate types "atk_rate", "hp_rate" and "def_rate". */
export interface StatValue {
  type: string;
  value: number;
}

interface Resonance {
  step: number;
  /** Absent: from the start. */
  unlockLevel?: number;
  stats: StatValue[];
}

/** What a character gives by itself, in one of its forms. */
interface CharacterForm {
  /** At level 1. */
  stats: Record<SheetStat | 'acc', number>;
  statPerLevel: Partial<Record<SheetStat, number>>;
  /** By star level from 0 on, each entry the whole passive at that star, in units of 1/10000. */
  passiveStatsByStar: StatValue[][];
}

export interface StatCharacter extends CharacterForm {
  class: string;
  element: string;
  resonances?: Resonance[];
  /** Present for a Champion that can Bloom. */
  bloom?: CharacterForm;
}

/** What is gained on reaching a favor level. */
export interface FavorLevel {
  level: number;
  stats: StatValue[];
}

export interface PotentialLevel {
  stats: Record<string, number>;
  /** It also acts in battle, which no sheet shows. */
  combatEffects?: boolean;
  /** What acts in battle only, by the game's names: no sheet needs it. */
  excludedTypes?: string[];
  /** What the sheet cannot model, by the same names. */
  unsupportedTypes: string[];
}

export interface EquipmentSet {
  needParts: number;
  /** What each completed set gives. */
  stats: { stat: string; value: number }[];
}

/** Flat stats are in points, rates in fractions, passives by star in 1/10000. Keys are ids or levels in decimal. */
export interface StatCatalog {
  version: number;
  revision: string;
  /** Tells people which files it was made from. */
  sourceHashes: Record<string, string>;
  characters: Record<string, StatCharacter>;
  favorStatsPerLevel: FavorLevel[];
  potentials: Record<string, Record<string, PotentialLevel>>;
  equipment: {
    /** Set ids by gear template id. */
    items: Record<string, number>;
    sets: Record<string, EquipmentSet>;
  };
}

// ---- The combat-stat engine. ----

export type CalculationMode = 'pve' | 'ranked' | 'strategy' | 'cosmo' | 'flashpoint';

export interface TacticalAnalysis {
  champion: BaseTriple;
  arcana: BaseTriple;
  elements: Record<string, BaseTriple>;
  classes: Record<string, BaseTriple>;
}

export interface CombatStatsInput {
  stats: Partial<Record<SheetStat | 'acc', number>>;
  perLevel: Partial<Record<SheetStat, number>>;
  favorStatsPerLevel?: readonly FavorLevel[];
  resonances?: readonly Resonance[];
  passiveStatsByStar?: readonly (readonly StatValue[])[];
  /** Journey points, added to the base before the rates. */
  extraBase?: BaseTriple;
  /** Flat contributions of gear, sets, potentials and Journey. */
  extraFlat?: Partial<Record<SheetStat, number>>;
  /** Rates of gear, sets, potentials and the account, as fractions. */
  extraRate?: Partial<BaseTriple>;
  ta: TacticalAnalysis;
  element?: string;
  characterClass?: string;
  favor: number;
  stars: number;
  sigils: number;
  /** In percent. */
  facility: number;
  mode: CalculationMode;
}

/** How one stat comes about. */
export interface StatBreakdown {
  base: number;
  level: number;
  archive: number;
  primary: number;
  reso: number;
  resoFlat: number;
  favor: number;
  equip: number;
  ta: number;
  passive: number;
}

export type StatRecord = Partial<Record<SheetStat, number>>;
type BreakdownRecord = Partial<Record<SheetStat, StatBreakdown>>;

/** The sheet's values and how they come about: at full strength, and in the `mode...` fields as the mode scales it. */
export interface CombatStatsResult {
  values: StatRecord;
  rateBase: BaseTriple;
  ratedBase: StatRecord;
  rateTotals: BaseTriple;
  flat: StatRecord;
  breakdown: BreakdownRecord;
  modeRateBase: BaseTriple;
  modeRatedBase: StatRecord;
  modeFlat: StatRecord;
  modeBreakdown: BreakdownRecord;
}

// ---- The observed unit and its ranked sheet. ----

export interface SheetStatLine {
  stat_id: number | null;
  stat: string | null;
  name: string | null;
  value: number | null;
  value_raw: number | null;
  unit: string | null;
}

export interface SheetPiece {
  template_id: number | null;
  name: string | null;
  slot: string | null;
  family: string | null;
  grade: string | null;
  level: number | null;
  set: { id: number | null; name: string | null; pieces_required: number | null };
  main_stat: SheetStatLine;
  substats: SheetStatLine[];
}

export interface StatEvidence {
  version: number;
  mapping_status: string;
  progression_scope: string;
  /** What the account adds, by the game's stat indexes. */
  derived_stat_vector: number[] | null;
  bloom_flag_candidate: boolean | null;
  potentials_observed: boolean;
  substats_observed: boolean;
  issues: string[];
}

/**
 * One unit's build, in the same form as in a match's record document. For a stored unit, a field is null when the store
 * does not keep it, when it was not captured, or when it was out of range.
 */
export interface SheetUnit {
  template_id: number | null;
  name: string | null;
  role: string | null;
  element: string | null;
  progression: {
    level: number | null;
    limit_break: number | null;
    stellar_sigil_stage: number | null;
    resonance_stage: number | null;
    affection_level: number | null;
  };
  skill_levels: (number | null)[];
  stellar_archive: Record<JourneyKey, number | null>;
  potentials: { potential_id: number | null; level: number | null }[];
  equipment: SheetPiece[];
  stat_evidence: StatEvidence | null;
}

export interface RankedSheet {
  /** "incomplete": held, without figures. */
  status: 'incomplete' | 'candidate';
  /** The revision of the stat catalog. */
  revision: string;
  /** Why it is held: fixed English sentences, each once. */
  issues: string[];
  result: CombatStatsResult | null;
  /** In units of 1/10000. */
  accountRates: BaseTriple | null;
  completedSets: number;
  combatPotentials: number;
}

// ---- What the gear's value is measured with. ----

export type DamageFactor = Record<'atk' | 'hp' | 'def' | 'spd', number>;

/** What the catalog says about one skill's damage, with the unit's level of it. */
export interface SkillDamageFact {
  /** "basic", "special", "hyper", or another slot, which deals no rotation damage. */
  slot: string;
  /** In units of 1/10000 of the stat. */
  factor: DamageFactor;
  target: string | null;
  /** How many hits share the damage. The rotation ignores it, as only their sum counts. */
  hitCount: number;
  cooldown: number;
  /** In percent, from level 1 on. */
  dmgBonusByLevel: readonly number[];
  level: number | null;
}

export type ReadoutCode =
  | 'no-skill-facts'
  | 'no-damaging-skill'
  | 'no-equipment'
  | 'no-substat-lines'
  | 'sheet-held'
  | 'sheet-held-silent'
  | 'no-damage';

/** How much more damage a build deals for its substats, as fractions. */
export interface GearDamageReadout {
  unit: number | null;
  /** By piece of equipment; null for one without substats. */
  pieces: (number | null)[];
  /** In English. The page has its own text for each code. */
  unavailable: string | null;
  unavailableCode: ReadoutCode | null;
  /** The sheet's first issue, when that is the reason. */
  hold: string | null;
  /** How many skills the rotation has. */
  skills: number;
  /** The mode that the damage was computed for, whatever the match's own mode. */
  mode: 'ranked';
}
