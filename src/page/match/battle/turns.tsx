// Every step of a fight in its turn. A row shows its step on the board when it is pressed.
import type { BattleLogStep } from '@orvane/shared';
import { type MouseEvent, memo, useCallback, useId, useMemo, useRef, useState } from 'react';
import { sideSelect } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { tipStop, tipsWithin } from '../../kit/tips.ts';
import { captionOf, captionText } from './captions.ts';
import { visibleEvents } from './events.ts';
import { groupByTurn, type TurnGroup } from './groups.ts';
import type { BattleNames, StepOf } from './names.ts';
import { extraTurnTip } from './rules.ts';
import { StepBody } from './steps.tsx';
import { Who } from './Who.tsx';
import './turns.css';

/** What all rows of a fight share. */
interface RowContext {
  names: BattleNames;
  /** What each step is called, by its index. */
  captions: readonly string[];
  showHidden: boolean;
  /** Begins the ids of the rows. */
  id: string;
  /** The rows on the page, by the index of their step. */
  rows: Map<number, HTMLElement>;
  onSelect(index: number): void;
}

export interface TurnsProps extends Omit<RowContext, 'captions' | 'id'> {
  steps: readonly BattleLogStep[];
  chanceOnly: boolean;
  selected: number;
}

export function Turns({ steps, selected, ...context }: TurnsProps) {
  const { names } = context;
  const id = useId();
  const groups = useMemo(() => groupByTurn(steps), [steps]);
  const captions = useMemo(() => steps.map((step) => captionText(captionOf(step, names))), [steps, names]);
  return groups.map((group) => {
    const [first, last] = [group.steps[0]!.index, group.steps.at(-1)!.index];
    const holdsSelected = first <= selected && selected <= last;
    return (
      <Turn
        key={first}
        group={group}
        selected={holdsSelected ? selected : null}
        captions={captions}
        id={id}
        {...context}
      />
    );
  });
}

interface TurnProps extends RowContext {
  group: TurnGroup;
  chanceOnly: boolean;
  /** Null while the selected step is in another turn, so that this one stays as it is. */
  selected: number | null;
}

const Turn = memo(function Turn({ group, chanceOnly, selected, ...context }: TurnProps) {
  const { names } = context;
  const { actorUnitId, steps } = group;
  const [opening] = steps;
  const visible = chanceOnly ? steps.filter(({ chance }) => chance.length > 0) : steps;
  if (visible.length === 0) return null;
  const side = names.unit(actorUnitId)?.side;
  return (
    <li className="turn" data-side={side && names.sideClass(side)}>
      {opening?.kind === 'turn' && <TurnHead step={opening} names={names} />}
      <div className="turn__steps">
        {visible.map((step) => (
          <Row key={step.index} step={step} selected={step.index === selected} {...context} />
        ))}
      </div>
    </li>
  );
});

function TurnHead({ step, names }: { step: StepOf<'turn'>; names: BattleNames }) {
  const { turn, unitId, extraTurn } = step;
  const side = names.unit(unitId)?.side;
  return (
    <header className="turn__head">
      <p className="strong">{t('battle.turn.label', { turn: String(turn) })}</p>
      <Who unitId={unitId} names={names} />{' '}
      {side !== undefined && (
        <span className="dim">{t('battle.turn.side', sideSelect(names.side(side)))}</span>
      )}
      {extraTurn && (
        <p>
          <span
            className="step-chip"
            {...gameText('BI_NAME_EXTRA_TURN')}
            {...tipStop(extraTurnTip(names.unitName(unitId)))}
          >
            {term('BI_NAME_EXTRA_TURN')}
          </span>
        </p>
      )}
    </header>
  );
}

interface RowProps extends RowContext {
  step: BattleLogStep;
  selected: boolean;
}

function isEmpty(step: BattleLogStep, names: BattleNames, showHidden: boolean): boolean {
  if (step.kind !== 'turn' || step.targets.length + step.heals.length > 0) return false;
  return visibleEvents(step.buffEvents, names, showHidden).length === 0;
}

function Row({ step, selected, names, captions, showHidden, id, rows, onSelect }: RowProps) {
  const { index, kind, chance } = step;
  const press = useRef<HTMLButtonElement>(null);
  const body = useRef<HTMLDivElement>(null);
  // Gathered for the step that is reached, and not for hundreds that are not.
  const [tips, setTips] = useState('');
  const empty = isEmpty(step, names, showHidden);
  const bodyId = `${id}-${index}`;
  const register = useCallback(
    (element: HTMLElement | null) => {
      if (element !== null) rows.set(index, element);
      return () => void rows.delete(index);
    },
    [rows, index],
  );
  // The button lies under the row's own tips and marks: a click on any of them works it too.
  function click({ currentTarget }: MouseEvent): void {
    if (!currentTarget.contains(document.activeElement)) press.current?.focus({ preventScroll: true });
    onSelect(index);
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it is what the keyboard works
    // biome-ignore lint/a11y/useKeyWithClickEvents: the button in it is what the keyboard works
    <div
      ref={register}
      className="step"
      data-kind={kind}
      data-chance={chance.join(' ') || undefined}
      data-selected={selected || undefined}
      data-empty={empty || undefined}
      data-works-button=""
      onClick={click}
    >
      <button
        ref={press}
        type="button"
        className="step__press"
        aria-pressed={selected}
        aria-label={captions[index]}
        aria-describedby={empty ? undefined : `${bodyId} ${bodyId}-tips`}
        onFocus={() => setTips(body.current === null ? '' : tipsWithin(body.current))}
      />
      {tips !== '' && (
        <p id={`${bodyId}-tips`} hidden>
          {tips}
        </p>
      )}
      {empty ? (
        <p className="step__body dim">{t('battle.turn.empty')}</p>
      ) : (
        <div ref={body} id={bodyId} className="step__body" data-tips={selected ? '' : undefined}>
          <StepBody step={step} names={names} showHidden={showHidden} />
        </div>
      )}
    </div>
  );
}
