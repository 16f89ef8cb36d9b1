// What the board marks for a step: who acts, who is touched, and whose Break Skill it is.
import type { BattleLogStep, HealFold, SideName, StepGuard, TargetFold, UnitBoard } from '@orvane/shared';
import { SIDES } from './names.ts';

export interface StepFocus {
  actor: number | null;
  touched: ReadonlySet<number>;
  guard: StepGuard | null;
  /** The side whose Break Skill acts. */
  breakSkill: SideName | null;
}

const NOBODY: StepFocus = { actor: null, touched: new Set(), guard: null, breakSkill: null };

export function focusOf(step: BattleLogStep): StepFocus {
  switch (step.kind) {
    case 'turn':
      return { ...NOBODY, actor: step.unitId, touched: touchedBy(step.targets, step.heals) };
    case 'nova':
      return { ...NOBODY, actor: step.unitId };
    case 'breakSkill':
      return { ...NOBODY, touched: touchedBy(step.targets, step.heals), breakSkill: step.side };
    case 'skill': {
      const touched = touchedBy(step.targets, step.heals);
      if (step.targetUnitId !== null) touched.add(step.targetUnitId);
      return { ...NOBODY, actor: step.actorUnitId, touched, guard: step.guard };
    }
    default:
      return NOBODY;
  }
}

/** Everyone who was hit, took a share of a hit, or was healed. */
function touchedBy(targets: readonly TargetFold[], heals: readonly HealFold[]): Set<number> {
  const touched = new Set<number>();
  for (const { unitId, shared } of targets) {
    touched.add(unitId);
    for (const share of shared) if (share.unitId !== null) touched.add(share.unitId);
  }
  for (const { unitId } of heals) touched.add(unitId);
  return touched;
}

/** Every unit as it stands after the step. */
export function unitsOf(step: BattleLogStep | undefined): ReadonlyMap<number, UnitBoard> {
  const units = step === undefined ? [] : SIDES.flatMap((side) => step.board[side].units);
  return new Map(units.map((unit) => [unit.unitId, unit]));
}
