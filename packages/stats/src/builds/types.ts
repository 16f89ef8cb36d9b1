// The records that the build fold passes on, from the units of stored matches up to one card per Champion.
import type { BuildGear, Journey, TeamName } from '@orvane/store/types';
import type { JourneyKey } from '../types.ts';
import type { CountRecord } from './counts.ts';

// ---- What the game data says about gear. ----

export type ItemToSet = Record<string, number>;
export type SetTable = Record<string, { needParts?: number }>;
export type ItemInfo = Record<string, { tier?: number }>;

/** Gear by its template id, sets by theirs. `itemInfo` is null when no item table is known. */
export interface SetContext {
  itemToSet: ItemToSet;
  sets: SetTable;
  itemInfo: ItemInfo | null;
}

// ---- Ranked matches as the fold reads them. ----

export interface WirePotential {
  id: number;
  level: number | null;
}

export interface WireUnit {
  templateId: number;
  fielded: boolean;
  level: number | null;
  limitBreak: number | null;
  sigil: number | null;
  /** By skill position. Position 0 is not used. */
  skillLevels: readonly (number | null)[];
  journey: Readonly<Journey> | null;
  potentials: readonly WirePotential[];
  equipment: readonly BuildGear[];
}

export interface WireSide {
  /** The player's pseudonym. */
  uid: string | null;
  rating: number | null;
  /** A rating that was not confirmed. */
  ratingCandidate: number | null;
  units: WireUnit[];
}

/** A match from any source. The player's own store never gives a disputed match, or one without sides. */
export interface WireMatch {
  mode: string;
  matchId: string;
  playedAt: string;
  seasonKey: string | null;
  disputed?: boolean;
  /** Absent when the sides are not known. */
  teams?: Record<TeamName, WireSide>;
}

// ---- One unit's build. ----

/** Cards count the first three; the passive's level is kept with the build. */
export type SkillSlot = 'attack' | 'special' | 'hyper' | 'uniquePassive';
export type JourneyRowKey = 'power' | 'health' | 'endurance' | 'focus' | 'protect';
export type GearSlot = 'weapon' | 'gloves' | 'armor' | 'shoes' | 'necklace' | 'ring';

export interface BuildStat {
  /** Null when the stat was not decoded. */
  stat: string | null;
  /** Null when a board of boss fights leaves it out. */
  value: number | null;
}

export interface BuildPiece {
  equipId: number | null;
  /** Null when a board of boss fights leaves it out. */
  enhance: number | null;
  mainStat: BuildStat | null;
  subStats: BuildStat[];
}

export interface BuildUnit {
  gameId: number;
  level: number | null;
  stars: number | null;
  sigil: number | null;
  skillLevels: Partial<Record<SkillSlot, number>>;
  journeyStats?: Partial<Record<JourneyRowKey, number>>;
  potens: { potenId: number; level: number | null }[];
  equipment: BuildPiece[];
  /** A short name, which boards of boss fights may give. */
  slug?: string;
}

/** The best players, or the field of all others. */
export type Band = 'top' | 'field';

/**
 * One team of a boss's board. A build of ranked play is made a team of its own, so that the same checks and counts do for
 * both; it has no server, score or challenge.
 */
export interface BoardTeam {
  server: string | null;
  /** The boss. A team without one is not counted. */
  raidGroupId: number | null;
  /** The team's place on its server's board. Counts tell teams apart by `bossRank` instead. */
  entryIndex: number;
  bossRank: number;
  band: Band;
  /** Absent when the board has none. */
  score?: number;
  /** The level of difficulty; null when the board has none. */
  starChallenge: number | null;
  characters: BuildUnit[];
}

export interface UsableTeam extends Omit<BoardTeam, 'characters'> {
  /** The whole side, also in ranked play, where `usable` has one of its units at most. */
  characters: readonly Pick<BuildUnit, 'gameId'>[];
  /** The units whose builds count. */
  usable: BuildUnit[];
}

// ---- One boss of one season. ----

/** A unit's fights or rows, all of them and those of the top band. */
export interface BandCount {
  all: number;
  top: number;
}

export interface SubstatBlock {
  /** Units whose 24 substat lines are all known. */
  n: number;
  totals: CountRecord;
  lines: CountRecord;
  p25?: CountRecord;
  p75?: CountRecord;
}

export interface PotentialCount {
  count: number;
  levelSum: number;
}

/** Everything counted about the builds of one unit in one band, in rows unless a name says otherwise. */
export interface BandBlock {
  n: number;
  limitBreak: CountRecord;
  sigil: CountRecord;
  unitLevel?: { sum: number; n: number };
  /** By worn sets and main stats, as `comboKeyOf` writes them. */
  combos: CountRecord;
  mains: Record<string, CountRecord>;
  tier2?: { count: number; of: number };
  enhance: { sum: number; n: number };
  substats: SubstatBlock;
  potentials: Record<string, PotentialCount>;
  trajectories: CountRecord;
  skills: { attack: CountRecord; special: CountRecord; hyper: CountRecord; tuples: CountRecord };
  journey: { n: number; sum: Record<JourneyKey, number> };
  coUnits: CountRecord;
}

export interface UnitBlocks {
  all: BandBlock;
  top?: BandBlock;
  field?: BandBlock;
}

/** How the bosses of a season were made harder. */
export type Era = 'stage' | 'modifier' | 'none';

export interface BandStats {
  n: number;
  medianScore?: number;
  scoreRange?: [lowest: number, highest: number];
  stageMix?: CountRecord;
  medianStage?: number;
  modifierMax?: number;
}

export interface Composition {
  units: number[];
  count: number;
}

/** The counted builds of one boss. Like every "doc" of this folder, it lives in memory only: no file has this form. */
export interface BossBuildsDoc {
  raidGroupId: number;
  era: Era;
  /** The bosses were not made harder: only scores tell the teams apart. */
  scoreOnly: boolean;
  teamCount: number;
  /** How many units were seen too rarely to stand in `units`. */
  hiddenUnits: number;
  bands: { top: BandStats; field: BandStats; all: BandStats };
  comps: {
    top: Composition[];
    field: Composition[];
    all: Composition[];
    otherCount: { top: number; field: number; all: number };
  };
  presence: Record<string, BandCount>;
  units: { key: string; slug?: string; gameId: number; bands: UnitBlocks }[];
}

/** The counted builds of one boss in one season. */
export interface SeasonCell extends BossBuildsDoc {
  seasonKey: string;
  seasonId: number;
  /** The instant of the newest data behind it. */
  sourceCapturedAt: string | null;
}

// ---- The cards. ----

export interface Weights {
  halfLifeSeasons: number;
  /** How much more a row of the top band votes. */
  topBandAlpha: number;
}

/** What a card may claim, and on how much data. */
export interface Gates {
  /** Rows for a card at all. */
  thinMinN: number;
  /** The effective sample size for a full card, or a lower one together with a number of rows. */
  fullCardEss: number;
  fullCardEssWithN: { ess: number; n: number };
  /** Rows for a season, or for a boss, to count by itself. */
  seasonCellMinN: number;
  /** What a second or third pattern needs. */
  patternMinShare: number;
  patternMinN: number;
  /** The share of a season's rows at which a pattern holds that season. */
  patternSeasonShare: number;
  patternsMax: number;
  /** Top-band rows behind a favourite of the top band. */
  nicheMinTop: number;
  /** How much lower the share of each of two bosses' favourites must be on the other boss. */
  swapStrong: number;
  /** Rows that a boss needs for that comparison. */
  swapMinN: number;
  /** The share that makes a potential core, and the lower one at which it stays so. */
  coreIn: number;
  coreOut: number;
  common: number;
  risingNewest: number;
  risingPrev: number;
  potentialsTop: number;
  /** The share of the weighted rows at which a season is named. */
  provenanceWeight: number;
}

/** What a card rests on: few rows, an older season, the newest season alone, or several seasons up to the newest. */
export type CardTier = 'thin' | 'asOf' | 'currentOnly' | 'established';

export interface SourceSeason {
  seasonKey: string;
  seasonId: number;
  sourceCapturedAt: string | null;
  live: boolean;
}

export interface PatternShares {
  /** Of the weighted votes. */
  weighted: number;
  /** Of all rows. */
  uniform: number;
  /** Of the displayed season's rows. */
  newestAll: number;
  /** Of the displayed season's rows of the top band. */
  newestTop: number;
}

export type Niche = 'bossSpecific' | 'topFavourite' | 'legacy';
export interface NicheRef {
  raidGroupId: number;
  seasonKey: string;
}

export interface PatternDoc {
  id: string;
  anchor: { setId: number; pieces: CountRecord } | null;
  ring: string | null;
  order: number;
  vote: number;
  n: BandCount;
  share: PatternShares;
  niche: Niche | null;
  nicheRef?: NicheRef;
  bySeason: Record<string, BandCount>;
  byBoss: Record<string, BandCount>;
  /** By the set that completes the build; "none" counts those without one. */
  twoPiece: CountRecord;
  /** Only of pieces whose main stat is known. */
  mains: { necklace: CountRecord; shoes: CountRecord };
}

export interface TrajectoryCount {
  potenId: number;
  code: string;
  count: number;
}

export interface PotentialShare {
  potenId: number;
  count: number;
  levelSum: number;
  share: number;
  /** Null where the shares come from no seasons. */
  firstSeenSeasonId: number | null;
  newestShare: number | null;
  prevShare: number | null;
  rising: boolean;
}

export interface PotentialTiers {
  core: number[];
  common: number[];
  top: PotentialShare[];
}

export interface CardSubstats {
  seasonKey: string;
  band: 'top' | 'all';
  n: number;
  avg: CountRecord;
  /** What part of all substat lines each stat has. */
  lineMix: CountRecord;
  p25?: CountRecord;
  p75?: CountRecord;
  /** The boss whose rows the percentiles are of. */
  pctSource?: { raidGroupId: number; n: number };
  /** The average of the top band less that of the field. */
  topVsFieldPp?: CountRecord;
}

/** Everything that the builds of one Champion add up to. The builds report shows a part of it. */
export interface ChampionBuildCard {
  key: string;
  slug?: string;
  gameId: number | null;
  schemaVersion: number;
  /** Null for a card that is made for the moment and not kept. */
  builtAt: string | null;
  sourceSeasons: readonly SourceSeason[];
  weights: Readonly<Weights>;
  gates: Readonly<Gates>;
  n: BandCount & {
    /** The effective sample size. */
    ess: number;
    bySeason: Record<string, BandCount>;
    newest: BandCount & { seasonKey: string };
  };
  displaySeasonKey: string | null;
  seasonsWithData: string[];
  tier: CardTier;
  asOfSeasonKey?: string;
  provenanceLabel: { seasons: string[]; gapped: boolean };
  patterns: PatternDoc[];
  otherShare: number;
  trajectories: TrajectoryCount[];
  trajectoryBossSplit?: {
    seasonKey: string;
    byBoss: Record<string, { n: number; top: TrajectoryCount[] }>;
  };
  potentials: PotentialTiers;
  substats?: CardSubstats;
  skills: Record<'attack' | 'special' | 'hyper', { dist: CountRecord }> & {
    modalTuple?: { tuple: string; share: number };
  };
  limitBreak: { dist: CountRecord; mode: number | null; modeShare: number };
  sigil: { dist: CountRecord; avg: number };
  journey: { atCap: boolean };
  teamedWith: { gameId: number; count: number }[];
}

/** A Champion with too few rows for a card. */
export interface SkipRecord {
  key: string;
  gameId: number | null;
  n: BandCount;
  ess: number;
  reason: 'below-thin-min-n';
}

/** What is the same for every Champion of a fold. */
export interface SharedFold {
  weights: Weights;
  seasonWeights: ReadonlyMap<string, number>;
  /** Ascending. */
  sourceSeasons: readonly SourceSeason[];
  sets: SetTable;
  /** The lowest season id in which each potential was seen. */
  firstSeen: ReadonlyMap<string, number>;
  prevDocs: ReadonlyMap<string, ChampionBuildCard>;
  builtAt: string | null;
  schemaVersion: number;
}
