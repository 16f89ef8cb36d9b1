// A fight's steps in turns, and the way from one shown step to the next.
import type { BattleLogStep } from '@orvane/shared';

interface TurnGroup {
  /** Whose turn opens the group. */
  actorUnitId: number | null;
  /** Never empty. */
  steps: BattleLogStep[];
}

/** A turn holds all that follows its start; the ranked result stands alone. */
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

/** The first of the ascending indices at or after this one, else the last; where there are none, the index itself. */
export function nearest(indices: readonly number[], index: number): number {
  return indices.find((each) => each >= index) ?? indices.at(-1) ?? index;
}
