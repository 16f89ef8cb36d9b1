export { type ChampionFold, ChampionTally } from './src/builds/champion-fold.ts';
export type { CountRecord } from './src/builds/counts.ts';
export { GATES } from './src/builds/gates.ts';
export { foldLocalBuilds, keptBuilds, playerOf } from './src/builds/local.ts';
export { bandOf, RANKED_TOP_BAND_MIN_RATING } from './src/builds/ranked.ts';
export { PERCENTILE_MIN_N, percentile, round1 } from './src/builds/rounding.ts';
export { addFindings, noFindings } from './src/builds/season-tally.ts';
export { equipSetContext } from './src/builds/set-context.ts';
export type { Band, ChampionBuildCard, PatternDoc, SetContext } from './src/builds/types.ts';
export { blowsFuse } from './src/builds/usable-builds.ts';
export {
  BUILT_IN_STAT_CATALOG,
  statCatalog,
  statCatalogErrors,
  statCatalogProblem,
  useStatCatalog,
} from './src/catalog.ts';
export { knowsPotential } from './src/catalog-entries.ts';
export { gearDamageReadout } from './src/gear-damage.ts';
export { reconstructRanked } from './src/ranked-sheet.ts';
export { ROTATION_BAN_MAX_LEVEL, type RotationLayer, rotationLayer } from './src/rotation-ban.ts';
export {
  accountFlats,
  contributionLedger,
  inGameFigure,
  journeyRows,
  type PotentialRow,
  potentialRows,
  potentialsState,
  statFigure,
  statFigures,
} from './src/sheet-figures.ts';
export { HOLD_CODES, holdCode, sheetHold, UNSUPPORTED_CONTRIBUTION_PREFIX } from './src/sheet-holds.ts';
export { unitFromDetail } from './src/sheet-unit.ts';
export {
  divisionNumeral,
  RANKED_TIER_TABLE,
  type TierBracket,
  type TierTable,
  tierForRating,
  tierLabel,
  tierTableFrom,
} from './src/tier-table.ts';
export type * from './src/types.ts';
