// The team boards that a fight's actions carry, in the order in which the fight shows them.
import type { BattleAction, TeamSnapshot } from './types.ts';

/** What an action shows when it is over. */
export function boardsAfter(action: BattleAction): readonly TeamSnapshot[] {
  return action.kind === 'result' || action.kind === 'other' ? [] : action.after;
}

export function boardsOf(action: BattleAction): readonly TeamSnapshot[] {
  return action.kind === 'skill' ? [...action.before, ...action.after] : boardsAfter(action);
}
