// Makes the statistics report out of what the stored matches count up to, with names and pictures put in.
import type { SideName, StatsReport, UnitRef } from '@orvane/shared';
import type { FightStatsRow, StatsScope } from '@orvane/store/types';
import { bySide } from '../battle/sides.ts';
import type { CatalogView } from '../catalog/view-types.ts';
import type { CountQueries } from './queries.ts';

export function buildStatsReport(
  queries: CountQueries,
  view: CatalogView,
  { weekOf = null }: StatsScope,
): StatsReport {
  const refs = new Map<number, UnitRef>();
  const unitRef = (id: number) => refs.getOrInsertComputed(id, () => view.unitRef(id));
  /** A unit that the catalog lacks keeps the name that was recorded. */
  const named = <Row extends { templateId: number; name: string | null }>(row: Row): Row & UnitRef => {
    const { name, portrait } = unitRef(row.templateId);
    return { ...row, name: name ?? row.name, portrait };
  };

  const scope = { weekOf };
  const ofSide = (side: SideName) => ({
    units: queries.unitStats({ ...scope, side }),
    compositions: queries.compositionStats({ ...scope, side }),
  });
  const { weeks, withoutWeek } = queries.statsWeeks();
  const fights = queries.fightStatsAll(scope);
  const self = ofSide('self');
  const sides = { self, opponent: ofSide('opponent') };
  const population = queries.statsPopulation(scope);
  const bans = queries.banStats(scope);
  const firstPick = queries.firstPickStats(scope);
  const rotation = queries.rotationExposure(scope);
  const speed = queries.openingStats(scope);
  return {
    weekOf,
    weeks,
    withoutWeek,
    population,
    units: bySide((side) => {
      const { rows, denominators } = sides[side].units;
      return { side, rows: rows.map(named), denominators };
    }),
    compositions: bySide((side) => {
      const { rows, denominators } = sides[side].compositions;
      return {
        side,
        rows: rows.map(({ templateIds, count, wins, losses, winRate }) => {
          return { units: templateIds.map(unitRef), count, wins, losses, winRate };
        }),
        denominators,
      };
    }),
    bans: {
      ...bans,
      rows: bans.rows.map(({ templateId, name, ...row }) => {
        return { unit: named({ templateId, name }), ...row };
      }),
    },
    firstPick: { ...firstPick, opponentOpeners: firstPick.opponentOpeners.map(named) },
    rotation: {
      ...rotation,
      rows: rotation.rows.map(({ gameId, ...row }) => ({ unit: unitRef(gameId), ...row })),
    },
    fights: bySide((side) => {
      const { rows, denominators } = fights[side];
      return {
        side,
        rows: rows.map((row) => ({ ...named(row), biggestHit: biggestHit(row, view) })),
        denominators,
      };
    }),
    speed,
  };
}

function biggestHit(
  { biggestHit: hit }: FightStatsRow,
  view: CatalogView,
): StatsReport['fights'][SideName]['rows'][number]['biggestHit'] {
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
