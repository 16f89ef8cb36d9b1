// Effects that a step put on units, took off or failed to, gathered into the lines that tell of them.
import { type BuffEventFold, remember } from '@orvane/shared';
import type { BattleNames } from '../names.ts';

/** One line: the same thing happened to all of its units. */
export interface EventGroup {
  key: string;
  event: string;
  buffId: number;
  life: number;
  level: number;
  units: { unitId: number; count: number }[];
}

/** Whether an effect ended in the same moment. Such effects are listed, even those that the game does not show. */
function isInstant({ event, life, phase }: BuffEventFold): boolean {
  return event === 'ADD' && life === 0 && phase === 'end';
}

export function visibleEvents(
  events: readonly BuffEventFold[],
  names: BattleNames,
  showHidden: boolean,
): EventGroup[] {
  const groups = new Map<string, EventGroup>();
  for (const folded of events) {
    const { event, buffId, life, level, unitId, count } = folded;
    if (!showHidden && names.buff(buffId).shown === false && !isInstant(folded)) continue;
    const key = `${event}:${buffId}:${life}:${level}`;
    remember(groups, key, () => ({ key, event, buffId, life, level, units: [] })).units.push({
      unitId,
      count,
    });
  }
  return [...groups.values()];
}
