// The team boards that a fight's actions carry, in the order in which the fight shows them.
import type { BattleAction, TeamSnapshot } from './types.ts';

/** The boards that show the teams after an action. */
export function boardsAfter(action: BattleAction): readonly TeamSnapshot[] {
  return action.kind === 'result' || action.kind === 'other' ? [] : action.after;
}

export function boardsOf(action: BattleAction): readonly TeamSnapshot[] {
  return action.kind === 'skill' ? [...action.before, ...action.after] : boardsAfter(action);
}
