// How much room a turn takes, told before it is drawn: what stands around it stays where it is.
import type { BattleLogStep, HealFold, TargetFold } from '@orvane/shared';
import type { BattleNames } from '../names.ts';
import { visibleEvents } from './events.ts';

/** In px, as the styles give them to steps whose lines need not wrap. */
const LINE = 24;
const STEP_SPACE = 8;
const TURN_SPACE = 25;

export function heightOf(steps: readonly BattleLogStep[], names: BattleNames, showHidden: boolean): number {
  return steps.reduce(
    (height, step) => height + STEP_SPACE + LINE * linesOf(step, names, showHidden),
    TURN_SPACE,
  );
}

function linesOf(step: BattleLogStep, names: BattleNames, showHidden: boolean): number {
  if (step.kind === 'addedDamage')
    return step.groups.reduce((lines, { targets }) => lines + 1 + detailLines(targets, []), 0);
  if (!('targets' in step)) return 1;
  const events = visibleEvents(step.buffEvents, names, showHidden);
  return 1 + detailLines(step.targets, step.heals) + events.length;
}

function detailLines(targets: readonly TargetFold[], heals: readonly HealFold[]): number {
  return targets.reduce((lines, { shared }) => lines + 1 + shared.length, heals.length);
}
