// The records of the game-data catalog: what its files hold, and what a lookup answers in one language.
import type { CatalogFileName } from './data-files.ts';
import type { CatalogLocale, LocalizedText } from './locale.ts';

/** A JSON object whose content is checked entry by entry, because a data pack may hold anything. */
export type JsonObject = Readonly<Record<string, unknown>>;

/** Whole numbers of any width, or their decimal text; null is the id of nothing. */
export type CatalogId = bigint | number | string | null;

// ---- The files. ----

/** The parsed files. Every catalog over them shares them, so nothing changes them. */
export type CatalogData = Readonly<Record<CatalogFileName | 'manifest', JsonObject>>;

export interface IconEntry {
  /** Below the icons folder, with "/" between its parts. */
  file: string;
  bytes: number | null;
  width: number | null;
  height: number | null;
  lossless: boolean;
  sourceSha256: string | null;
}

// ---- Units, skills and gear. ----

export interface UnitRecord {
  id: number;
  strId: string;
  assetKey: string;
  /** "champion" for those that a player can field. */
  kind: string;
  name: LocalizedText | null;
  title: LocalizedText | null;
  class: string | null;
  element: string | null;
  grade: string | null;
  attackTag: string | null;
  skills: number[];
  icon: string | null;
}

interface UnitEntry extends UnitRecord {
  displayName: string;
  displayTitle: string | null;
}

/** How a skill's damage scales with the unit's stats, with whatever else the file says of it. */
export interface SkillDamage {
  /** In units of 1/10000 of the stat. */
  factor: { atk: number; hp: number; def: number; spd: number };
  target: string | null;
  hitCount: number;
  cooldown: number;
  /** In percent, from level 1 on. */
  dmgBonusByLevel: number[];
}

export interface SkillRecord {
  id: number;
  strId: string;
  /** "basic", "special", "hyper", "passive" or "astand". */
  slot: string | null;
  skillType: string | null;
  name: LocalizedText | null;
  desc: LocalizedText | null;
  levels: { level: number; name: LocalizedText | null; desc: LocalizedText | null }[];
  icon: string | null;
  unitIds: number[];
  /** Null: it deals no damage from stats. Absent: the file does not tell. */
  damage?: SkillDamage | null;
}

interface SkillEntry extends SkillRecord {
  displayName: string;
  displayDesc: string | null;
  displayLevels: { level: number; name: string | null; desc: string | null }[];
}

export interface EquipmentRecord {
  id: number;
  nameKey: string;
  slot: string | null;
  tier: number | null;
  grade: string | null;
  mainStat: { stat: string; value: number; perEnchant: number } | null;
  setId: number | null;
  icon: string | null;
}

interface EquipmentEntry extends EquipmentRecord {
  name: LocalizedText;
  displayName: string;
  set: SetEntry | null;
}

export interface SetRecord {
  id: number;
  name: LocalizedText | null;
  desc: LocalizedText | null;
  needParts: number | null;
  stats: { stat: string; value: number }[];
  icon: string | null;
}

export interface SetEntry extends SetRecord {
  displayName: string;
  displayDesc: string | null;
}

export interface PotentialRecord {
  id: number;
  strId: string;
  type: string | null;
  iconCategory: string | null;
  class: string | null;
  unitId: number | null;
  name: LocalizedText | null;
  effect: LocalizedText | null;
  levels: { level: number; reqPp: number | null; desc: LocalizedText | null; stats: JsonObject }[];
}

export interface PotentialEntry extends PotentialRecord {
  displayName: string;
  displayEffect: string | null;
  displayLevels: { level: number; reqPp: number | null; desc: string | null }[];
}

// ---- What happens in battle. ----

export interface BuffRecord {
  id: number;
  strId: string;
  name: LocalizedText | null;
  desc: LocalizedText | null;
  icon: string | null;
  shown: boolean;
  positive: boolean;
  status: string | null;
  maxLevel: number | null;
  priority: number | null;
  infinite: boolean;
  undispellable: boolean;
  flags: string[];
}

interface BuffEntry extends BuffRecord {
  displayName: string;
  displayDesc: string | null;
}

export interface BreakSkillRecord {
  id: number;
  strId: string;
  unitId: number | null;
  name: LocalizedText | null;
  desc: LocalizedText | null;
  maxLevel: number | null;
  cooldown: number | null;
  breakPoints: number | null;
  target: string | null;
  novaForce: number | null;
  domain: {
    id: number | null;
    name: LocalizedText | null;
    desc: LocalizedText | null;
    turns: number | null;
  } | null;
  icon: string | null;
}

export interface BreakSkillEntry extends BreakSkillRecord {
  displayName: string;
  displayDesc: string | null;
  displayDomainName: string | null;
  displayDomainDesc: string | null;
}

// ---- Ranked play. ----

export interface TierRow {
  /** Such as "bronze-6". */
  key: string;
  tier: string;
  division: number;
  scoreMin: number;
  /** Null when the file leaves it to the tier. */
  rotationBan: boolean | null;
  name: LocalizedText | null;
}

export interface TierEntry extends TierRow {
  groupId: number;
  /** Null for the highest. */
  scoreMax: number | null;
  displayName: string;
}

export interface BanStack {
  level: number;
  effects: { stat: string; value: number; battleEffectId: number | null }[];
}

export interface PvpSeason {
  id: number;
  pvpType: string;
  kind: string | null;
  intervalId: number | null;
  title: LocalizedText | null;
  tierGroupId: number | null;
  banEffectGroupId: number | null;
  statScaleId: number | null;
  fixedLevel: number | null;
  fixedResonance: number | null;
}

// ---- What a unit brings to a draft. ----

export type UnitForm = 'base' | 'bloom';

/** A need of a team that one skill of a unit meets. */
export interface CapabilityEntry {
  need: string;
  /** "basic", "special", "ultimate" or "passive". */
  slot: string;
  /** Absent: in both forms. */
  form?: UnitForm;
  /** It reaches every ally, or every enemy. */
  wide?: boolean;
  /** The single unit that it reaches, when not wide. */
  pick?: string;
  /** Negative for a reduction. */
  pct?: number;
  /** The effects that it removes, or the turns that it adds. */
  count?: number;
  /** It removes every effect. */
  all?: boolean;
  turns?: number;
  cooldown?: number;
  /** The status through which it works. */
  via?: string;
  /** In percent. */
  chance?: number;
  conditional?: boolean;
  onCrit?: boolean;
  /** It needs a Nova Burst. */
  nova?: boolean;
  /** The limit-break stars that it needs. */
  stars?: number;
  /** It comes at the start of a battle only. */
  start?: boolean;
  /** The one element that it reaches. */
  only?: string;
  /** The one status that it applies to. */
  onlyStatus?: string;
}

export interface CapabilityNeed {
  key: string;
  group: string;
  side: 'ally' | 'enemy';
  name: LocalizedText | null;
}

export interface CapabilityNeedEntry extends CapabilityNeed {
  displayName: string;
}

// ---- Where the data comes from. ----

/** The state of the tools that took the catalog out of the game's files: "bridges" is one of them. */
export interface RipperRecord {
  head: string | null;
  bridgesCommit: string;
  bridgesCommittedAt: string | null;
  bridgesDirty: boolean;
}

export interface FileFacts {
  format: string;
  build: string | null;
  patchDate: string | null;
  entries: number;
  /** How many tables it was made from. */
  sources: number;
}

export interface BuildFacts {
  build: string | null;
  patchDate: string | null;
  ripper: RipperRecord | null;
  locale: CatalogLocale;
  dataDir: string | null;
  iconsDir: string | null;
  files: Record<CatalogFileName, FileFacts>;
  icons: { fileCount: number; totalBytes: number; budgetBytes: number; build: string | null };
}

/**
 * The catalog in one language. A lookup answers null for whatever it does not know, and never fails. It covers all that
 * the files hold, also what no screen shows yet.
 */
export interface Catalog {
  readonly locale: CatalogLocale;
  readonly data: CatalogData;
  readonly iconsDir: string | null;

  unit(id: CatalogId): UnitEntry | null;
  skill(id: CatalogId): SkillEntry | null;
  equipment(id: CatalogId): EquipmentEntry | null;
  set(id: CatalogId): SetEntry | null;
  potential(id: CatalogId): PotentialEntry | null;
  buff(id: CatalogId): BuffEntry | null;
  buffHasFlag(id: CatalogId, flag: string): boolean | null;
  breakSkill(id: CatalogId): BreakSkillEntry | null;
  breakSkillByUnit(unitId: CatalogId): BreakSkillEntry | null;

  /** Null for a unit that the capability table does not list. */
  capabilities(unitId: CatalogId): CapabilityEntry[] | null;
  capabilityNeeds(): CapabilityNeedEntry[];
  capabilityStatus(buffStrId: string): string | null;
  /** Null when this build has no capability table. */
  capabilitiesSource(): JsonObject | null;

  /** Without a group, that of ranked play. */
  tier(rating: number, groupId?: CatalogId): TierEntry | null;
  tiers(groupId?: CatalogId): TierEntry[];
  rotationBanApplies(rating: number, groupId?: CatalogId): boolean;
  banStack(level: number): BanStack | null;
  pvp(): JsonObject;
  /** Without a type, all of them. */
  seasons(pvpType?: string | null): PvpSeason[];

  string(key: string): string | null;
  /** The same text in all languages. */
  strings(key: string): LocalizedText | null;
  pick(text: LocalizedText | null): string | null;

  iconEntry(kind: string, id: CatalogId): IconEntry | null;
  iconPath(kind: string, id: CatalogId): string | null;
  iconUrl(kind: string, id: CatalogId): string | null;
  iconFile(kind: string, id: CatalogId): string | null;

  describeBuild(): BuildFacts;
  /** The same data in another language. */
  withLocale(next: string): Catalog;
}
