// Shows the opening speed roll, and why a unit fought faster or slower than its build.
import { type BattleLogRecord, LEADER_SPEED_BONUS, leaderOptions, openingSpeedRoll } from '@orvane/engine';
import type { OpeningView, SpeedEffect } from '@orvane/shared';
import { ROTATION_BAN_MAX_LEVEL } from '@orvane/stats';
import type { SideOf } from './sides.ts';

/** What the match tells about a fielded Champion's speed. */
export interface SpeedFacts {
  /** The speed on its ranked stat sheet; null when the sheet has no figures. */
  build: number | null;
  /** 0 when it is not on the week's rotation list; null when no list was observed. */
  rotationStacks: number | null;
}

export type SpeedOf = (templateId: number) => SpeedFacts;

export function openingView(
  log: BattleLogRecord,
  sideOf: SideOf,
  speedOf: SpeedOf | null,
): OpeningView | null {
  const roll = openingSpeedRoll(log);
  if (roll === null) return null;
  const { firstUnitId, fastestUnitId, fastestUnitIds, fits, spread } = roll;
  const templates = new Map(log.units.map(({ unitId, templateId }) => [unitId, templateId]));
  return {
    units: roll.units.map(({ team: _, ...unit }) => {
      const templateId = templates.get(unit.unitId) ?? null;
      const facts = templateId === null || speedOf === null ? null : speedOf(templateId);
      return {
        ...unit,
        buildSpeed: facts?.build ?? null,
        rotationStacks: facts?.rotationStacks ?? null,
        speedEffects: speedEffects(unit.speed, unit.leader === true, facts),
      };
    }),
    leaderOptions: leaderOptions(log).map(({ team, unitId, chance, fielded }) => {
      return { side: sideOf(team), unitId, chance, fielded };
    }),
    leaderBonus: LEADER_SPEED_BONUS,
    firstUnitId,
    fastestUnitId,
    fastestUnitIds,
    fits,
    spread,
  };
}

export function speedEffects(speed: number, isLeader: boolean, facts: SpeedFacts | null): SpeedEffect[] {
  const bonus = isLeader ? LEADER_SPEED_BONUS : 0;
  const effects: SpeedEffect[] = isLeader ? [{ kind: 'leader', delta: bonus, stacks: null }] : [];
  const build = facts?.build ?? null;
  if (build === null || speed - bonus === build) return effects;
  // The ban may have come before the leader's bonus or after it.
  const stacks = possibleStacks(facts?.rotationStacks ?? null).find(
    (count) => banned(build, count) === speed - bonus || banned(build + bonus, count) === speed,
  );
  const delta = speed - bonus - build;
  return [
    ...effects,
    stacks === undefined
      ? { kind: 'unexplained', delta, stacks: null }
      : { kind: 'rotation-ban', delta, stacks },
  ];
}

/** Without an observed rotation list, every number of stacks is possible. */
function possibleStacks(observed: number | null): number[] {
  if (observed === null) return Array.from({ length: ROTATION_BAN_MAX_LEVEL }, (_, index) => index + 1);
  return observed > 0 ? [observed] : [];
}

/** A tenth less for each stack. */
function banned(speed: number, stacks: number): number {
  return Math.floor((speed * (10 - stacks)) / 10);
}
