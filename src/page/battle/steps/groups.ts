// A fight's steps in turns, and the way from one shown step to the next.
import type { BattleLogStep } from '@orvane/shared';

interface TurnGroup {
  /** The unit whose turn it is; null before the first turn and for the result. */
  actorUnitId: number | null;
  /** Never empty. */
  steps: BattleLogStep[];
}

/** A group has a turn's first step and all steps up to the next turn. The result of a ranked match is its own group. */
export function groupByTurn(steps: readonly BattleLogStep[]): TurnGroup[] {
  const groups: TurnGroup[] = [];
  for (const step of steps) {
    const last = groups.at(-1);
    if (last !== undefined && step.kind !== 'turn' && step.kind !== 'result') last.steps.push(step);
    else
      groups.push({
        actorUnitId: step.kind === 'turn' ? step.unitId : null,
        steps: [step],
      });
  }
  return groups;
}

/** The first of the ascending indices that is not before `index`, else the last one; `index` if there are none. */
export function nearest(indices: readonly number[], index: number): number {
  return indices.find((each) => each >= index) ?? indices.at(-1) ?? index;
}
