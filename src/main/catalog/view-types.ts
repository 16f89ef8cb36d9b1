// The one face of the game-data catalog that the main process reads: names, texts and pictures in the player's language.
import type {
  CapabilityEntry,
  CapabilityNeedEntry,
  CatalogId,
  CatalogLocale,
  SkillDamage,
} from '@orvane/catalog';
import type {
  CatalogArt,
  CatalogInfo,
  GameTerms,
  InterfaceLocale,
  SetRef,
  TierMark,
  UnitRef,
} from '@orvane/shared';
import type { TierBracket, TierTable } from '@orvane/stats';

export interface UnitView {
  /** With the title added where two Champions share a name; `title` is null then. */
  name: string;
  title: string | null;
  class: string | null;
  element: string | null;
  portrait: string | null;
  portraitMedium: string | null;
  portraitLarge: string | null;
  skills: number[];
}

interface SkillView {
  name: string;
  icon: string | null;
  slot: string | null;
  descAt(level: number | null): string | null;
  /** Null: it deals no damage from stats. Absent: the catalog does not tell. */
  damage?: SkillDamage | null;
}

interface GearView {
  name: string;
  icon: string | null;
  grade: string | null;
  tier: number | null;
  set: SetRef | null;
}

export interface PotentialEffect {
  text: string;
  /** The board level that the text is of; null for the summary of all levels. */
  level: number | null;
}

interface PotentialView {
  name: string;
  type: string | null;
  icon: string | null;
  background: string | null;
  effectAt(level: number | null): PotentialEffect | null;
}

interface BuffView {
  name: string;
  desc: string | null;
  icon: string | null;
  positive: boolean;
  shown: boolean;
  infinite: boolean;
  undispellable: boolean;
}

/** What the catalog tells of a Break Skill, also what no screen shows yet. */
interface BreakSkillView {
  id: number;
  name: string;
  desc: string | null;
  icon: string | null;
  unitId: number | null;
  cooldown: number | null;
  breakPoints: number | null;
  target: string | null;
  novaForce: number | null;
  maxLevel: number | null;
  domain: { id: number | null; name: string | null; desc: string | null; turns: number | null } | null;
}

/** No operation fails: what the catalog lacks is null or empty. Without one, only the built-in tiers are known. */
export interface CatalogView {
  readonly present: boolean;
  readonly locale: CatalogLocale;
  /** Where the files of the pictures lie. */
  readonly iconsDir: string | null;
  /** The catalog's own. Null when there is none, and the built-in table is in use. */
  readonly tierTable: TierTable | null;
  /** Says where the tier table in use comes from, the catalog's or the built-in one. */
  readonly tierSource: string;

  unit(id: CatalogId): UnitView | null;
  unitRef(templateId: number): UnitRef;
  skill(id: CatalogId): SkillView | null;
  gear(id: CatalogId): GearView | null;
  set(id: CatalogId): SetRef | null;
  potential(id: CatalogId): PotentialView | null;
  statIcon(stat: string | null): string | null;
  /** The pictures that belong to no single thing. The page has them from `info`. */
  art(): CatalogArt;
  buff(id: CatalogId): BuffView | null;
  buffHasFlag(id: CatalogId, flag: string): boolean | null;
  breakSkill(id: CatalogId): BreakSkillView | null;

  readonly capabilitiesPresent: boolean;
  /** Null for a unit that the capability table does not list. */
  capabilities(unitId: CatalogId): CapabilityEntry[] | null;
  capabilityNeeds(): CapabilityNeedEntry[];
  capabilityStatus(buffStrId: string): string | null;

  /** From the lowest floor up. */
  tierMarks(): TierMark[];
  tierFor(rating: number | null): TierMark | null;
  markOf(bracket: TierBracket | null): TierMark | null;

  terms(ui: InterfaceLocale): GameTerms;
  info(): CatalogInfo;
  withLocale(next: string): CatalogView;
}
