// Makes the statistics report out of what the stored matches count up to, with names and pictures put in.
import type { FightRow, StatsReport, UnitRef } from '@orvane/shared';
import type {
  BanStats,
  CompositionStats,
  FightStats,
  FightStatsRow,
  FirstPickStats,
  OpeningStats,
  RotationExposure,
  SideFilter,
  StatsPopulation,
  StatsScope,
  StatsWeeks,
  UnitStats,
} from '@orvane/store/types';
import { bySide } from '../battle/sides.ts';
import type { CatalogView } from '../catalog/view-types.ts';

/** What is asked of the stored matches. The store answers it, and so does the sample data. */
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

export function buildStatsReport(queries: CountQueries, view: CatalogView, scope: StatsScope): StatsReport {
  /** A unit that the catalog lacks keeps the name that was recorded. */
  const named = <Row extends { templateId: number; name: string | null }>(row: Row): Row & UnitRef => {
    const { name, portrait } = view.unitRef(row.templateId);
    return { ...row, name: name ?? row.name, portrait };
  };

  const { weeks, withoutWeek } = queries.statsWeeks();
  const bans = queries.banStats(scope);
  const firstPick = queries.firstPickStats(scope);
  const rotation = queries.rotationExposure(scope);
  const fights = queries.fightStatsAll(scope);
  return {
    weekOf: scope.weekOf ?? null,
    weeks,
    withoutWeek,
    population: queries.statsPopulation(scope),
    units: bySide((side) => {
      const { rows, denominators } = queries.unitStats({ ...scope, side });
      return { side, rows: rows.map(named), denominators };
    }),
    compositions: bySide((side) => {
      const { rows, denominators } = queries.compositionStats({ ...scope, side });
      return {
        side,
        rows: rows.map(({ templateIds, ...row }) => ({
          units: templateIds.map((id) => view.unitRef(id)),
          ...row,
        })),
        denominators,
      };
    }),
    bans: {
      ...bans,
      rows: bans.rows.map(({ templateId, name, ...row }) => ({ unit: named({ templateId, name }), ...row })),
    },
    firstPick: { ...firstPick, opponentOpeners: firstPick.opponentOpeners.map(named) },
    rotation: {
      ...rotation,
      rows: rotation.rows.map(({ gameId, ...row }) => ({ unit: view.unitRef(gameId), ...row })),
    },
    fights: bySide((side) => {
      const { rows, denominators } = fights[side];
      return {
        side,
        rows: rows.map((row) => ({ ...named(row), biggestHit: biggestHit(row, view) })),
        denominators,
      };
    }),
    speed: queries.openingStats(scope),
  };
}

function biggestHit({ biggestHit: hit }: FightStatsRow, view: CatalogView): FightRow['biggestHit'] {
  if (hit === null) return null;
  const { damage, matchId, targetTemplateId, skillId } = hit;
  return {
    damage,
    matchId,
    target: targetTemplateId === null ? null : view.unitRef(targetTemplateId),
    skillId,
    skillName: view.skill(skillId)?.name ?? null,
  };
}
