// What the two reports ask of the stored matches. The store answers it, and so does the sample data.
import type {
  BanStats,
  CompositionStats,
  FightStats,
  FirstPickStats,
  OpeningStats,
  RotationExposure,
  SideFilter,
  StatsPopulation,
  StatsScope,
  StatsWeeks,
  StoredUnitBuild,
  UnitBuilds,
  UnitStats,
} from '@orvane/store/types';
import type { RankedFigure } from '../catalog/ranked-figures.ts';

/** Behind the statistics; `Store` answers all of them. */
export interface CountQueries {
  fightStatsAll(scope: StatsScope): Record<SideFilter, FightStats>;
  unitStats(options: StatsScope & { side: SideFilter }): UnitStats;
  compositionStats(options: StatsScope & { side: SideFilter }): CompositionStats;
  statsWeeks(): StatsWeeks;
  statsPopulation(scope: StatsScope): StatsPopulation;
  banStats(scope: StatsScope): BanStats;
  firstPickStats(scope: StatsScope): FirstPickStats;
  rotationExposure(scope: StatsScope): RotationExposure;
  openingStats(scope: StatsScope): OpeningStats;
}

/** Behind the build cards. */
export interface BuildQueries {
  buildUnits(): UnitBuilds;
  /** The figures of the unit's ranked sheet; null when the sheet is held or the unit is not found. */
  rankedFigures(unit: StoredUnitBuild): RankedFigure[] | null;
}
