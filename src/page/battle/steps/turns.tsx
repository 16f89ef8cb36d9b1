// Every step of a fight in its turn. A row shows its step on the board when it is pressed.
import type { BattleLogStep } from '@orvane/shared';
import {
  type MouseEvent,
  memo,
  startTransition,
  useCallback,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { sideSelect } from '../../kit/labels.ts';
import { useSearched } from '../../kit/lists/page-search.ts';
import { t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { tipStop, tipsWithin } from '../../kit/tips.ts';
import type { BattleNames, StepOf } from '../names.ts';
import { extraTurnTip } from '../rules.ts';
import { Who } from '../Who.tsx';
import { type Watch, watchApproach } from './approach.ts';
import { captionOf, captionText } from './captions.ts';
import { visibleEvents } from './events.ts';
import { groupByTurn, type TurnGroup } from './groups.ts';
import { heightOf } from './heights.ts';
import { StepBody } from './steps.tsx';
import './turns.css';

/** Steps that are drawn with the selected one. Below it, they fill the window. */
const BELOW = 8;
/** Above it, they hold it in its place at the lower edge of the window. */
const ABOVE = 20;

/** What all rows of a fight share. */
interface RowContext {
  names: BattleNames;
  showHidden: boolean;
  /** Begins the ids of the rows. */
  id: string;
  /** The rows on the page, by the index of their step. */
  rows: Map<number, HTMLElement>;
  onSelect(index: number): void;
}

interface TurnsProps extends Omit<RowContext, 'id'> {
  steps: readonly BattleLogStep[];
  chanceOnly: boolean;
  selected: number;
}

export function Turns({ steps, selected, ...context }: TurnsProps) {
  const id = useId();
  const groups = useMemo(() => groupByTurn(steps), [steps]);
  const watch = useMemo(watchApproach, []);
  const isSearched = useSearched();
  const hasTime = useIdle();
  // Moves only with a leap: on the way step by step, the turns ahead have been drawn as they came near.
  const [centre, setCentre] = useState(selected);
  if (Math.abs(selected - centre) > BELOW) setCentre(selected);
  return groups.map((group) => {
    const [first, last] = [group.steps[0]!.index, group.steps.at(-1)!.index];
    const holdsSelected = first <= selected && selected <= last;
    const isWanted = (first <= centre + BELOW && centre - ABOVE <= last) || holdsSelected || isSearched;
    if (!isWanted && !hasTime) return null;
    return (
      <Turn
        key={first}
        group={group}
        selected={holdsSelected ? selected : null}
        isWanted={isWanted}
        watch={watch}
        id={id}
        {...context}
      />
    );
  });
}

/** False until the browser has drawn what is there and has nothing else to do. */
function useIdle(): boolean {
  const [isIdle, setIdle] = useState(false);
  useEffect(() => {
    const call = requestIdleCallback(() => startTransition(() => setIdle(true)), { timeout: 500 });
    return () => cancelIdleCallback(call);
  }, []);
  return isIdle;
}

interface TurnProps extends RowContext {
  group: TurnGroup;
  chanceOnly: boolean;
  /** Null while the selected step is in another turn, so that this one stays as it is. */
  selected: number | null;
  /** Whether the turn is drawn wherever it stands. */
  isWanted: boolean;
  watch: Watch;
}

/** Until it comes near the eye, a turn has the names of its steps and the room that they need, and nothing more. */
const Turn = memo(function Turn({ group, chanceOnly, selected, isWanted, watch, ...context }: TurnProps) {
  const { names, showHidden } = context;
  const { actorUnitId, steps } = group;
  const [opening] = steps;
  const captions = useMemo(() => steps.map((step) => captionText(captionOf(step, names))), [steps, names]);
  const [isDrawn, setDrawn] = useState(isWanted);
  if (isWanted && !isDrawn) setDrawn(true);
  const draw = useCallback(() => setDrawn(true), []);
  const approach = useCallback(
    (item: HTMLElement | null) => (item === null ? undefined : watch(item, draw)),
    [watch, draw],
  );
  const visible = chanceOnly ? steps.filter(({ chance }) => chance.length > 0) : steps;
  if (visible.length === 0) return null;
  const side = names.unit(actorUnitId)?.side;
  return (
    <li
      ref={isDrawn ? null : approach}
      className="turn"
      data-side={side && names.sideClass(side)}
      data-far={!isDrawn || undefined}
      style={{ '--height': `${heightOf(visible, names, showHidden)}px` }}
    >
      {isDrawn && opening?.kind === 'turn' && <TurnHead step={opening} names={names} />}
      <div className="turn__steps">
        {visible.map((step) => (
          <Row
            key={step.index}
            step={step}
            caption={captions[step.index - opening!.index]!}
            selected={step.index === selected}
            isDrawn={isDrawn}
            onReach={draw}
            {...context}
          />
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
  caption: string;
  selected: boolean;
  isDrawn: boolean;
  /** Has the step drawn. */
  onReach(): void;
}

function isEmpty(step: BattleLogStep, names: BattleNames, showHidden: boolean): boolean {
  if (step.kind !== 'turn' || step.targets.length + step.heals.length > 0) return false;
  return visibleEvents(step.buffEvents, names, showHidden).length === 0;
}

function Row({ step, caption, selected, isDrawn, onReach, ...context }: RowProps) {
  const { names, showHidden, id, rows, onSelect } = context;
  const { index, kind, chance } = step;
  const press = useRef<HTMLButtonElement>(null);
  const body = useRef<HTMLDivElement>(null);
  // Gathered for the step that is reached, and not for hundreds that are not.
  const [tips, setTips] = useState('');
  const empty = isDrawn && isEmpty(step, names, showHidden);
  const bodyId = `${id}-${index}`;
  const register = useCallback(
    (element: HTMLElement | null) => {
      if (element !== null) rows.set(index, element);
      return () => void rows.delete(index);
    },
    [rows, index],
  );
  function reach(): void {
    if (!isDrawn) flushSync(onReach);
    setTips(body.current === null ? '' : tipsWithin(body.current));
  }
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
        aria-label={caption}
        aria-describedby={empty || !isDrawn ? undefined : `${bodyId} ${bodyId}-tips`}
        onFocus={reach}
      />
      {tips !== '' && (
        <p id={`${bodyId}-tips`} hidden>
          {tips}
        </p>
      )}
      {empty && <p className="step__body dim">{t('battle.turn.empty')}</p>}
      {isDrawn && !empty && (
        <div ref={body} id={bodyId} className="step__body" data-tips={selected ? '' : undefined}>
          <StepBody step={step} names={names} showHidden={showHidden} />
        </div>
      )}
    </div>
  );
}
