// Every step of a fight in its turn. A row shows its step on the board when it is pressed.
import type { BattleLogStep } from '@orvane/shared';
import { type MouseEvent, memo, startTransition, useEffect, useId, useMemo, useRef, useState } from 'react';
import { sideSelect } from '../../kit/labels.ts';
import { t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { tipStop, tipsWithin } from '../../kit/tips.ts';
import type { BattleNames, StepOf } from '../names.ts';
import { extraTurnTip } from '../rules.ts';
import { Who } from '../Who.tsx';
import { captionOf, captionText } from './captions.ts';
import { groupByTurn } from './groups.ts';
import { isEmpty, StepBody } from './steps.tsx';
import './turns.css';

interface TurnsProps {
  steps: readonly BattleLogStep[];
  chanceOnly: boolean;
  selected: number;
  names: BattleNames;
  showHidden: boolean;
  onSelect(index: number): void;
}

/**
 * How many further turns are drawn at a time. React could draw all in one transition, but the browser would then lay them
 * out at once.
 */
const PIECE = 20;

/**
 * Draws the first turn at once and the others piece by piece, so that a long fight does not block the page. The turns
 * up to the selected step are always drawn, as the page has to scroll there.
 */
export function Turns({ steps, chanceOnly, selected, names, ...rest }: TurnsProps) {
  const id = useId();
  const turns = useMemo(() => groupByTurn(steps), [steps]);
  const [drawn, setDrawn] = useState(1);
  useEffect(() => {
    if (drawn < turns.length) startTransition(() => setDrawn(drawn + PIECE));
  }, [drawn, turns]);
  const selectedTurn = turns.findLastIndex((turn) => turn.steps[0]!.index <= selected);
  return turns.slice(0, Math.max(drawn, selectedTurn + 1)).map(({ actorUnitId, steps: played }) => {
    const opening = played[0]!;
    const shown = chanceOnly ? played.filter(({ chance }) => chance.length > 0) : played;
    if (shown.length === 0) return null;
    const side = names.unit(actorUnitId)?.side;
    return (
      <li key={opening.index} className="turn" data-side={side && names.sideClass(side)}>
        {opening.kind === 'turn' && <TurnHead step={opening} names={names} />}
        <div className="turn__steps">
          {shown.map((step) => (
            <StepRow
              key={step.index}
              step={step}
              selected={step.index === selected}
              bodyId={`${id}-${step.index}`}
              names={names}
              {...rest}
            />
          ))}
        </div>
      </li>
    );
  });
}

const TurnHead = memo(function TurnHead({ step, names }: { step: StepOf<'turn'>; names: BattleNames }) {
  const { turn, unitId, extraTurn } = step;
  const side = names.unit(unitId)?.side;
  return (
    <header className="turn__head">
      {/* A turn's first step always has its number. */}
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
});

interface StepRowProps extends Pick<TurnsProps, 'names' | 'showHidden' | 'onSelect'> {
  step: BattleLogStep;
  selected: boolean;
  bodyId: string;
}

/** Memoized, so that a change of the selected step only draws two rows again. */
const StepRow = memo(function StepRow({ step, selected, bodyId, names, showHidden, onSelect }: StepRowProps) {
  const { index, kind, chance } = step;
  const press = useRef<HTMLButtonElement>(null);
  const body = useRef<HTMLDivElement>(null);
  /** The texts of all tips in the row, for screen readers. They are collected when the row gets the focus. */
  const [tips, setTips] = useState('');
  const empty = isEmpty(step, names, showHidden);
  // The button lies behind the row's content, so the row handles clicks on the content as clicks on the button.
  function click({ currentTarget }: MouseEvent): void {
    if (!currentTarget.contains(document.activeElement)) press.current?.focus({ preventScroll: true });
    onSelect(index);
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it is what the keyboard works
    // biome-ignore lint/a11y/useKeyWithClickEvents: the button in it is what the keyboard works
    <div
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
        aria-label={captionText(captionOf(step, names))}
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
        <div
          ref={body}
          id={bodyId}
          className="step__body"
          // Only the selected step's tips are reached by Tab. Else there would be hundreds on the way.
          data-tips={selected ? '' : undefined}
        >
          <StepBody step={step} names={names} showHidden={showHidden} />
        </div>
      )}
    </div>
  );
});
