export {
  type ChampionCounts,
  type ChampionFold,
  ChampionFolder,
  foldChampion,
} from './src/builds/champion-fold.ts';
export { addUp, type CountRecord, textAsc } from './src/builds/counts.ts';
export { GATES } from './src/builds/gates.ts';
export {
  equipSetContext,
  foldLocalBuilds,
  type KeptUnit,
  keptBuilds,
  type LocalFold,
  type LocalFoldOptions,
} from './src/builds/local.ts';
export { bandOf, RANKED_TOP_BAND_MIN_RATING, type RankedFoldReport } from './src/builds/ranked.ts';
export { PERCENTILE_MIN_N, percentile, round1 } from './src/builds/rounding.ts';
export { blowsFuse, INVARIANT_FUSE_RATE } from './src/builds/rows.ts';
export type {
  Band,
  BandCount,
  CardTier,
  ChampionBuildCard,
  Gates,
  PatternDoc,
  SetContext,
  SkipRecord,
} from './src/builds/types.ts';
export { canonicalText, locationOf, sha256Hex } from './src/canonical-json.ts';
export { BUILT_IN_STAT_CATALOG, statCatalog, statCatalogErrors, useStatCatalog } from './src/catalog.ts';
export {
  accountFlats,
  contributionLedger,
  inGameFigure,
  journeyRows,
  type PotentialRow,
  potentialRows,
  potentialsState,
  type StatFigure,
  statFigure,
  statFigures,
} from './src/figures.ts';
export { gearDamageReadout } from './src/gear-damage.ts';
export {
  CONFLICT_HOLD,
  HOLD_CODES,
  type HoldCode,
  type HoldVerdict,
  holdCode,
  type IssueCode,
  sheetHold,
  UNSUPPORTED_CONTRIBUTION_PREFIX,
} from './src/holds.ts';
export { reconstructRanked } from './src/ranked-sheet.ts';
export { type SheetUnitOptions, unitFromDetail } from './src/sheet-unit.ts';
export { STAT_KEYS } from './src/stat-keys.ts';
export {
  divisionNumeral,
  RANKED_TIER_TABLE,
  ROTATION_BAN_MAX_LEVEL,
  type RotationCode,
  type RotationLayer,
  type RotationPenalty,
  rotationLayer,
  rotationPenalty,
  TIER_NAMES,
  type TierBracket,
  type TierName,
  type TierTable,
  tierForRating,
  tierLabel,
  tierTableFrom,
} from './src/tiers.ts';
export type * from './src/types.ts';
