// What one step did, line by line: the skill and its targets, heals and effects.
import type { BattleLogStep, HealFold, TargetFold } from '@orvane/shared';
import { memo, type ReactNode } from 'react';
import { sideSelect } from '../../kit/labels.ts';
import { dim, hold, win } from '../../kit/message-tags.ts';
import { englishNode, rich, t } from '../../kit/messages.tsx';
import type { BattleNames, StepOf } from '../names.ts';
import { Who } from '../Who.tsx';
import { BuffName, EventLine } from './effects.tsx';
import { type EventGroup, visibleEvents } from './events.ts';
import { BreakSkillHead, Damage, SkillHead } from './heads.tsx';
import { HealLine, TargetLine } from './targets.tsx';
import './steps.css';

interface StepBodyProps {
  step: BattleLogStep;
  names: BattleNames;
  showHidden: boolean;
}

/** Whether a step has nothing to show. This is common for the first step of a turn. */
export function isEmpty(step: BattleLogStep, names: BattleNames, showHidden: boolean): boolean {
  // Other kinds have words of their own, such as a skill's head, so even without targets they are
  // not empty.
  if (step.kind !== 'turn' || step.targets.length + step.heals.length > 0) return false;
  // The answer depends on `showHidden`: a turn start with nothing but a hidden effect can be empty
  // with it off and filled with it on.
  return visibleEvents(step.buffEvents, names, showHidden).length === 0;
}

/** Draws nothing for an empty step, as its row has words for that. Memoized, as it does not depend on the selection. */
export const StepBody = memo(function StepBody({ step, names, showHidden }: StepBodyProps) {
  // The row in `Turns` makes the same check with the same values to choose its own words. The two
  // must agree, or a row would have a blank body.
  if (isEmpty(step, names, showHidden)) return null;
  // There is no default branch, so a new kind of step needs a case here to be drawn.
  switch (step.kind) {
    case 'start':
      return <p className="step-line mute">{t('battle.step.start')}</p>;
    case 'turn':
      return (
        <>
          <p className="step-line mute">{t('battle.step.turnStart')}</p>
          <Effects step={step} names={names} showHidden={showHidden} />
        </>
      );
    case 'nova':
      return (
        <p className="step-line">
          <span>
            {rich(
              'battle.step.nova',
              { unit: <Who unitId={step.unitId} names={names} />, level: String(step.level) },
              { win, dim },
            )}
          </span>
        </p>
      );
    case 'breakSkill':
      return (
        <>
          <BreakSkillHead step={step} names={names} />
          <Effects step={step} names={names} showHidden={showHidden} />
        </>
      );
    case 'skill':
      return (
        <>
          <SkillHead step={step} names={names} />
          <Effects step={step} names={names} showHidden={showHidden} />
        </>
      );
    case 'result':
      return (
        <p className="step-line tone strong" data-tone={resultTone(step, names)}>
          <span>{resultWords(step, names)}</span>
        </p>
      );
    case 'addedDamage':
      // A step can hold several groups, one block for each. The figure on the first line covers
      // the targets of all groups: with two targets in one group and one in the next, `Damage`
      // gets three. Later blocks show no figure, so that the total is not repeated.
      return step.groups.map(({ buffId, targets }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a step's groups never change
        <div key={at}>
          <p className="step-line">
            <span>
              {rich('battle.step.addedDamage', { buff: <BuffName buffId={buffId} names={names} /> }, { dim })}
            </span>
            {at === 0 && <Damage targets={step.groups.flatMap((group) => group.targets)} />}
          </p>
          <Details targets={targets} heals={[]} events={[]} names={names} />
        </div>
      ));
    case 'unitDead':
      return (
        <p className="step-line">
          <span>
            {rich('battle.step.unitDead', { unit: <Who unitId={step.unitId} names={names} /> }, { hold })}
          </span>
        </p>
      );
    case 'other':
      return (
        <p className="step-line tone" data-tone="hold">
          {t('battle.step.other', { type: step.type })}
        </p>
      );
    case 'end':
      // Outcomes without an entry in `END_TONE`, such as `gave-up`, get the muted tone.
      return (
        <p className="step-line tone strong" data-tone={END_TONE[step.outcome] ?? 'mute'}>
          {endWords(step)}
        </p>
      );
  }
});

/**
 * Shared by the three kinds of step that carry targets, heals and effects together. `addedDamage`
 * has targets alone and goes to `Details` directly.
 */
function Effects({
  step,
  names,
  showHidden,
}: StepBodyProps & { step: StepOf<'turn' | 'skill' | 'breakSkill'> }) {
  // Events are filtered and grouped before `Details` sees them, so its check for emptiness counts
  // what will be shown and not the raw events.
  const events = visibleEvents(step.buffEvents, names, showHidden);
  return <Details targets={step.targets} heals={step.heals} events={events} names={names} />;
}

interface DetailsProps {
  targets: readonly TargetFold[];
  heals: readonly HealFold[];
  events: readonly EventGroup[];
  names: BattleNames;
}

/* biome-ignore-start lint/suspicious/noArrayIndexKey: what a step did never changes */
function Details({ targets, heals, events, names }: DetailsProps) {
  // Without this a skill that did nothing visible would leave an empty list under its head.
  if (targets.length + heals.length + events.length === 0) return null;
  return (
    <ul className="step-details">
      {targets.map((target, at) => (
        <TargetLine key={at} target={target} names={names} />
      ))}
      {heals.map((heal, at) => (
        <HealLine key={at} heal={heal} names={names} />
      ))}
      {events.map((group) => (
        <EventLine key={group.key} group={group} names={names} />
      ))}
    </ul>
  );
}
/* biome-ignore-end lint/suspicious/noArrayIndexKey: what a step did never changes */

/** The colour of the result; undefined when it is unknown which side was the player's. */
function resultTone({ winner }: StepOf<'result'>, names: BattleNames): string | undefined {
  // This comes before the check of `placed`, because a result without a winner is muted whether or
  // not the sides are known.
  if (winner === null) return 'mute';
  // React leaves out an attribute that is undefined, so the line keeps its default colour and
  // claims neither victory nor defeat.
  if (!names.placed) return undefined;
  return winner === 'self' ? 'victory' : 'defeat';
}

/**
 * Uses the best source there is: the winning side, then the raw text of the result, then words for
 * no result. Each has a form with and without the number of turns. A null winner with "Timeout"
 * and 20 turns reads "Timeout after 20 turns", and with `turns` null just "Timeout".
 */
function resultWords({ winner, winnerRaw, turns }: StepOf<'result'>, names: BattleNames): ReactNode {
  if (winner !== null) {
    const side = sideSelect(names.side(winner));
    return turns === null
      ? t('battle.result.won', side)
      : rich('battle.result.wonAfter', { ...side, turns }, { dim });
  }
  if (winnerRaw === null)
    return turns === null ? t('battle.result.none') : rich('battle.result.noneAfter', { turns }, { dim });
  // The raw text is not one of our messages, so it goes into the sentence as a node made by
  // `englishNode`.
  const outcome = englishNode(winnerRaw);
  return turns === null ? outcome : rich('battle.result.rawAfter', { outcome, turns }, { dim });
}

const END_TONE: Partial<Record<StepOf<'end'>['outcome'], string>> = { cleared: 'victory', wiped: 'defeat' };

/**
 * `as const` keeps the values as exact message keys for `t`. `endWords` looks up any outcome here,
 * so a new outcome needs an entry.
 */
const END_WORDS = {
  cleared: 'battle.end.cleared',
  'turn-limit': 'battle.end.turnLimit',
  wiped: 'battle.end.wiped',
  'gave-up': 'battle.end.gaveUp',
  ended: 'battle.end.ended',
  unknown: 'battle.end.unknown',
} as const;

/**
 * The turn is told if it is known: `gave-up` with turn 7 reads "You gave up on turn 7". With a
 * null turn the plain words from `END_WORDS` are used.
 */
function endWords({ outcome, giveUpTurn }: StepOf<'end'>): string {
  if (outcome === 'gave-up' && giveUpTurn !== null)
    return t('battle.end.gaveUpOn', { turn: String(giveUpTurn) });
  return t(END_WORDS[outcome]);
}
