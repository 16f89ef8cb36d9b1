// A fight step by step: what it came to, how everyone stood at the selected step, and every step in its turn.
import type { BattleLogStep, BattleLogView } from '@orvane/shared';
import {
  type KeyboardEvent,
  memo,
  useCallback,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { Check } from '../../kit/controls.tsx';
import { sideSelect } from '../../kit/labels.ts';
import { codedNode, t } from '../../kit/messages.tsx';
import { gameText, term } from '../../kit/terms.ts';
import { tipProps } from '../../kit/tips.ts';
import { GaugeTrack, TeamRow } from './board.tsx';
import { captionNode, captionOf, captionText } from './captions.ts';
import { visibleEvents } from './events.ts';
import { n } from './figures.ts';
import { focusOf, unitsOf } from './focus.ts';
import { groupByTurn, nearest, type TurnGroup } from './groups.ts';
import { Luck } from './luck.tsx';
import { type BattleNames, namesOf } from './names.ts';
import { extraTurnTip } from './rules.ts';
import { SpeedRoll } from './speed-roll.tsx';
import { StepBody } from './steps.tsx';
import { FightSummary } from './summary.tsx';
import { Who } from './Who.tsx';
import './player.css';

/**
 * Plays back a fight from its list of steps. Player holds the selected step's index, and the
 * slider, buttons, arrow keys and clicks on a row all change it through `go`. The board above the
 * list is drawn from the selected step, and the list below groups the steps by turn. Rows enter
 * their elements in a map shared with Player, which uses it to scroll the selected one into view.
 * A log without steps never reaches Player, which needs at least one.
 */
export function BattleLog({ log }: { log: BattleLogView }) {
  return log.steps.length === 0 ? <p className="mute">{t('battle.empty')}</p> : <Player log={log} />;
}

/** What is worked out once for each log. */
function readLog(log: BattleLogView) {
  // The names come first, as the captions are worded with them. `said` and `captions` keep the
  // order of `log.steps` and are looked up by a step's index, so that index must equal its
  // position in the log.
  const names = namesOf(log);
  const said = log.steps.map((step) => captionOf(step, names));
  return {
    names,
    said,
    captions: said.map(captionText),
    groups: groupByTurn(log.steps),
    all: log.steps.map(({ index }) => index),
    chances: log.steps.filter(({ chance }) => chance.length > 0).map(({ index }) => index),
  };
}

/** The text a player types into keeps its arrow keys. */
export function ownsArrowKeys(target: EventTarget): boolean {
  // Sliders and checkboxes are left out, so on them the keys still move through the steps. The
  // test also covers Home and End, as onKeyDown makes it before it looks at the key.
  return target instanceof HTMLInputElement && target.type !== 'range' && target.type !== 'checkbox';
}

function Player({ log }: { log: BattleLogView }) {
  // Reading the log once also keeps `names`, `captions` and the groups the same objects between
  // renders. Without that, the memoised parts below would be drawn again at each selection.
  const { names, said, captions, groups, all, chances } = useMemo(() => readLog(log), [log]);
  const [selected, setSelected] = useState(0);
  const [chanceOnly, setChanceOnly] = useState(false);
  const [showHidden, setShowHidden] = useState(false);
  const moved = useRef(false);
  const rows = useRef(new Map<number, HTMLElement>());
  const board = useRef<HTMLDivElement>(null);
  const id = useId();

  // The filter only counts if there are chance steps, so the list shown cannot become empty
  // through it.
  const filtering = chanceOnly && chances.length > 0;
  const shown = filtering ? chances : all;
  // The place in the shown list, not in the log. With chance steps 3, 7 and 12 and step 7 selected
  // it is 1, and the next button goes to step 12. A selected step that is not shown gives -1,
  // which becomes 0.
  const position = Math.max(0, shown.indexOf(selected));
  const step = log.steps[selected]!;

  // The way every selection is made. It depends only on `all`, so it stays the same function while
  // the log does, which the memoised turns need.
  const go = useCallback(
    (index: number | undefined) => {
      // Looking up a place outside the shown list gives undefined, and the selection then stays as
      // it was.
      if (index === undefined) return;
      moved.current = true;
      // Keeps the index within the log: with 40 steps, 45 becomes 39 and -2 becomes 0.
      setSelected(Math.max(0, Math.min(all.length - 1, index)));
    },
    [all],
  );
  // Steps through the shown list, so hidden steps are skipped while filtering. At either end it
  // selects the same step again.
  const move = (delta: number) => go(shown[Math.max(0, Math.min(shown.length - 1, position + delta))]);

  // Runs after the rows have registered their elements in the same commit, so a row that has just
  // appeared is found too.
  useLayoutEffect(() => {
    const row = rows.current.get(selected);
    // Nothing scrolls until the first move, so opening the fight leaves the page where it is.
    if (!moved.current || row === undefined) return;
    // Leaves room above the row for the board and 8 px more: a board of 200 px gives 208. It is
    // measured at each selection, as the board's height may change with the step.
    row.style.scrollMarginTop = `${(board.current?.offsetHeight ?? 0) + 8}px`;
    row.scrollIntoView({ block: 'nearest' });
  }, [selected]);

  function onKeyDown(event: KeyboardEvent): void {
    if (ownsArrowKeys(event.target)) return;
    switch (event.key) {
      case 'ArrowRight':
      case 'ArrowDown':
        move(1);
        break;
      case 'ArrowLeft':
      case 'ArrowUp':
        move(-1);
        break;
      case 'Home':
        go(shown[0]);
        break;
      case 'End':
        go(shown.at(-1));
        break;
      default:
        // Returns before preventDefault, so that all other keys keep their usual effect.
        return;
    }
    // Stops the browser from scrolling the page, and from moving a focused slider a second time.
    event.preventDefault();
  }

  function filterChances(on: boolean): void {
    setChanceOnly(on);
    // Switching the filter on may hide the selected step, in which case a chance step near it is
    // selected instead. Switching it off keeps the selection, as the full list contains it.
    if (on && !chances.includes(selected)) go(nearest(chances, selected));
  }

  const focus = focusOf(step);
  // The step before in the whole log, even while filtering: with chance steps 3 and 7, step 7 is
  // compared with step 6. For the first step there is none, and unitsOf gets undefined.
  const before = unitsOf(log.steps[selected - 1]);
  const team = { before, log, focus, showHidden, names };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset does not hold a page's worth of content
    <div className="battle-log" role="group" aria-label={t('battle.log.aria')} onKeyDown={onKeyDown}>
      <Analyses log={log} names={names} />
      <div ref={board} className="battle-board">
        <div className="battle-controls">
          <button
            type="button"
            className="button"
            aria-label={t('battle.nav.previous.aria')}
            disabled={position === 0}
            onClick={() => move(-1)}
          >
            ‹
          </button>
          <input
            type="range"
            min={0}
            max={Math.max(0, shown.length - 1)}
            value={position}
            aria-label={t('battle.nav.scrub.aria')}
            onChange={(event) => go(shown[Number(event.target.value)])}
          />
          <button
            type="button"
            className="button"
            aria-label={t('battle.nav.next.aria')}
            disabled={position >= shown.length - 1}
            onClick={() => move(1)}
          >
            ›
          </button>
          <p className="battle-caption" aria-live="polite">
            {captionNode(said[selected]!)}
          </p>
          <span
            {...tipProps({
              title: t('battle.filter.chance.title'),
              body: t(chances.length === 0 ? 'battle.filter.chance.none.tip' : 'battle.filter.chance.tip'),
            })}
          >
            <Check checked={filtering} disabled={chances.length === 0} onChange={filterChances}>
              {t('battle.filter.chance.label')}
            </Check>
          </span>
          <Check checked={showHidden} onChange={setShowHidden}>
            {t('battle.filter.hidden.label')}
          </Check>
        </div>
        <GaugeTrack step={step} log={log} focus={focus} names={names} />
        <TeamRow side="self" team={step.board.self} {...team} />
        <TeamRow side="opponent" team={step.board.opponent} {...team} />
      </div>
      <Issues log={log} />
      {filtering && (
        <p className="dim">{t('battle.filtered', { n: chances.length, total: n(log.steps.length) })}</p>
      )}
      <ol className="turns">
        {groups.map((group) => (
          <Turn
            key={group.steps[0]!.index}
            group={group}
            filtering={filtering}
            selected={group.steps.some(({ index }) => index === selected) ? selected : null}
            showHidden={showHidden}
            names={names}
            captions={captions}
            id={id}
            rows={rows.current}
            onSelect={go}
          />
        ))}
      </ol>
    </div>
  );
}

/** Drawn once: no selection changes what the fight came to. */
const Analyses = memo(function Analyses({ log, names }: { log: BattleLogView; names: BattleNames }) {
  return (
    <div className="battle-analyses">
      <FightSummary log={log} names={names} />
      <Luck log={log} names={names} />
      {log.opening !== null && <SpeedRoll opening={log.opening} names={names} />}
    </div>
  );
});

/** What was not read, or does not add up. */
const Issues = memo(function Issues({ log }: { log: BattleLogView }) {
  // Issues and unexplained hits share one notice, which appears if there is either. Notes stand
  // apart from it. The value of a note is both its key and the end of its message's name, so a new
  // kind of note needs a message too.
  const { issues, unexplainedHits, notes } = log;
  return (
    <>
      {(issues.length > 0 || unexplainedHits > 0) && (
        <div role="status" className="notice" data-tone="hold">
          {issues.map((issue, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the issues of a log never change
            <p key={at}>{codedNode(issue)}</p>
          ))}
          {unexplainedHits > 0 && <p>{t('battle.unexplained', { n: unexplainedHits })}</p>}
        </div>
      )}
      {notes.length > 0 && (
        <div role="note" className="mute">
          {notes.map((note) => (
            <p key={note}>{t(`battle.note.${note}`)}</p>
          ))}
        </div>
      )}
    </>
  );
});

// ---- The steps ----

interface TurnProps {
  group: TurnGroup;
  filtering: boolean;
  /** Null when the selected step is in another group, so that this one stays as it is. */
  selected: number | null;
  showHidden: boolean;
  names: BattleNames;
  /**
   * Looked up by a step's index in the log, not by its place in the group.
   */
  captions: readonly string[];
  id: string;
  /**
   * One map for all turns, changed in place by the rows. As it stays the same object, filling it
   * does not cause a render.
   */
  rows: Map<number, HTMLElement>;
  onSelect(index: number): void;
}

/**
 * Moving the selection from one group to another redraws just those two, as `selected` stays null
 * for the rest. This relies on the other props being the same objects at each render. What is
 * gathered in `shared` goes on to each row.
 */
const Turn = memo(function Turn({ group, filtering, selected, ...shared }: TurnProps) {
  const { names } = shared;
  const { actorUnitId, steps } = group;
  // Taken from the whole group rather than from the filtered steps, so a turn keeps its header
  // even if the step that opened it is filtered out.
  const [opening] = steps;
  const visible = filtering ? steps.filter(({ chance }) => chance.length > 0) : steps;
  if (visible.length === 0) return null;
  // Undefined if the names do not know the acting unit. The turn then has neither the mark nor the
  // label of a side.
  const side = names.unit(actorUnitId)?.side;
  return (
    <li className="turn" data-side={side && names.sideClass(side)}>
      {opening?.kind === 'turn' && (
        <header className="turn__head">
          <span className="turn__number strong">
            {t('battle.turn.label', { turn: String(opening.turn) })}
          </span>
          <Who unitId={actorUnitId} names={names} />
          {side !== undefined && (
            <span className="turn__side dim">{t('battle.turn.side', sideSelect(names.side(side)))}</span>
          )}
          {opening.extraTurn && (
            <span
              className="step-chip"
              {...gameText('BI_NAME_EXTRA_TURN')}
              {...tipProps(extraTurnTip(names.unitName(opening.unitId)))}
            >
              {term('BI_NAME_EXTRA_TURN')}
            </span>
          )}
        </header>
      )}
      <div className="turn__steps">
        {visible.map((step) => (
          <Row key={step.index} step={step} selected={step.index === selected} {...shared} />
        ))}
      </div>
    </li>
  );
});

type RowProps = Omit<TurnProps, 'group' | 'filtering' | 'selected'> & {
  step: BattleLogStep;
  selected: boolean;
};

function Row({ step, selected, showHidden, names, captions, id, rows, onSelect }: RowProps) {
  const { index, kind, chance } = step;
  // A turn step with no targets, heals or visible events gets a fixed text instead of a body. As
  // `showHidden` has a say in which events are visible, that switch can change the answer. Other
  // kinds of step are never empty here.
  const empty =
    step.kind === 'turn' &&
    step.targets.length + step.heals.length === 0 &&
    visibleEvents(step.buffEvents, names, showHidden).length === 0;
  const bodyId = `${id}-${index}`;
  // Kept stable, as React would otherwise detach and attach the element again at each render.
  const register = useCallback(
    (element: HTMLElement | null) => {
      if (element !== null) rows.set(index, element);
      // React runs this when the row goes, for example when the filter hides it, so the map holds
      // only rows that are drawn.
      return () => void rows.delete(index);
    },
    [rows, index],
  );
  // The button has no handler of its own: its click, also from the keyboard, bubbles up to this
  // element and selects the step once. A second handler on the button would select it twice.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the whole row works the button in it
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard works the button
    <div
      ref={register}
      className="step"
      data-kind={kind}
      data-chance={chance.join(' ') || undefined}
      data-selected={selected || undefined}
      data-empty={empty || undefined}
      onClick={() => onSelect(index)}
    >
      <button
        type="button"
        className="step__press"
        aria-pressed={selected}
        aria-label={captions[index]}
        aria-describedby={empty ? undefined : bodyId}
      />
      {empty ? (
        <p className="step__body dim">{t('battle.turn.empty')}</p>
      ) : (
        <div id={bodyId} className="step__body">
          <StepBody step={step} names={names} showHidden={showHidden} />
        </div>
      )}
    </div>
  );
}
