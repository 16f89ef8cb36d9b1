// Sums a fight up for the page: what each unit and each side did, and how lucky each side was.
import {
  type BattleLogRecord,
  type BreakSkillTotals,
  type FightOptions,
  type GuardRoll,
  type LuckSummary,
  pairsOf,
  rollOfPair,
  summarizeBattle,
  type TeamLuck,
  type UnitTotals,
} from '@orvane/engine';
import type { FightSummaryView, LuckGuard, LuckSide, SideBreakSkillTotals, SideTotals } from '@orvane/shared';
import { bySide, type SideOf } from './sides.ts';

/** The index of the step that each action became. Only uses of Nova Force have no action id. */
type StepIndexes = ReadonlyMap<string | null, number>;

interface CritRolls {
  critRolls: number;
  rolledCrits: number;
}

const NO_ROLLS: CritRolls = { critRolls: 0, rolledCrits: 0 };

export function summarizeFight(
  log: BattleLogRecord,
  sideOf: SideOf,
  buffPositive: NonNullable<FightOptions['buffPositive']>,
  luck: LuckSummary,
  stepOf: StepIndexes,
): FightSummaryView {
  const totals = summarizeBattle(log, { buffPositive });
  const rolls = critRollsByUnit(log);
  // A Break Skill whose team is unknown counts for neither side.
  const breakSkills = bySide((side) =>
    addBreakSkills(totals.breakSkills.filter(({ team }) => team !== null && sideOf(team) === side)),
  );
  const sides = bySide((side) => {
    const units = totals.units.filter(({ team }) => sideOf(team) === side);
    return sideTotals(units, breakSkills[side]);
  });
  return {
    units: totals.units.map(({ team, templateId, down, ...figures }) => {
      return { ...figures, ...(rolls.get(figures.unitId) ?? NO_ROLLS) };
    }),
    ...sides,
    breakSkills,
    luck: bySide((side) => luckSide(luck.teams.find(({ team }) => sideOf(team) === side)!, stepOf)),
    // Only boss fights have added damage.
    addedDamage: (totals.addedDamage ?? []).map(({ team, buffId, damage, effective, overkill, hits }) => {
      return { side: team && sideOf(team), buffId, damage, effective, overkill, hits };
    }),
  };
}

/** How often each unit could land a critical hit on a target, and how often it did. */
function critRollsByUnit(log: BattleLogRecord): Map<number, CritRolls> {
  const units = new Map<number, CritRolls>();
  for (const action of log.actions) {
    if (action.kind !== 'skill' || action.breakSkill) continue;
    const unit = units.getOrInsertComputed(action.actorUnitId, () => ({ ...NO_ROLLS }));
    for (const hits of pairsOf(action).values()) {
      const roll = rollOfPair(hits);
      if (roll !== 'crit' && roll !== 'normal') continue;
      unit.critRolls += 1;
      if (roll === 'crit') unit.rolledCrits += 1;
    }
  }
  return units;
}

// ---- The totals of a side. ----

function total<Key extends string>(rows: readonly Readonly<Record<Key, number>>[], key: Key): number {
  return rows.reduce((sum, row) => sum + row[key], 0);
}

/**
 * Null for a side that had no Break Skill. Where the game did not name the skill, its uses, damage or healing show that
 * there was one.
 */
function addBreakSkills(all: readonly BreakSkillTotals[]): SideBreakSkillTotals | null {
  const used = all.filter(
    ({ skillId, uses, damage, healing, unknownHeals }) =>
      skillId !== null || uses > 0 || damage > 0 || healing > 0 || unknownHeals > 0,
  );
  if (used.length === 0) return null;
  return {
    uses: total(used, 'uses'),
    damage: total(used, 'damage'),
    effective: total(used, 'effective'),
    hits: total(used, 'hits'),
    kills: total(used, 'kills'),
    healing: total(used, 'healing'),
    unknownHeals: total(used, 'unknownHeals'),
  };
}

function sideTotals(units: readonly UnitTotals[], breakSkill: SideBreakSkillTotals | null): SideTotals {
  return {
    damage: total(units, 'damage') + (breakSkill?.damage ?? 0),
    effective: total(units, 'effective') + (breakSkill?.effective ?? 0),
    taken: total(units, 'taken'),
    healing: total(units, 'healingGiven') + (breakSkill?.healing ?? 0),
    unknownHeals: total(units, 'unknownHealsGiven') + (breakSkill?.unknownHeals ?? 0),
    kills: total(units, 'kills') + (breakSkill?.kills ?? 0),
    unitsDown: units.filter(({ down }) => down).length,
  };
}

// ---- Luck. ----

function luckSide({ team: _, ...figures }: TeamLuck, stepOf: StepIndexes): LuckSide {
  return {
    ...figures,
    guardsAgainst: figures.guardsAgainst.map((guard) => luckGuard(guard, stepOf)),
    guardsMade: figures.guardsMade.map((guard) => luckGuard(guard, stepOf)),
  };
}

function luckGuard({ actionId, ...guard }: GuardRoll, stepOf: StepIndexes): LuckGuard {
  return { stepIndex: stepOf.get(actionId) ?? null, ...guard };
}
