// A fight step by step: what it came to, how everyone stood at the selected step, and every step in its turn.
import type { BattleLogView } from '@orvane/shared';
import {
  type KeyboardEvent,
  memo,
  useCallback,
  useDeferredValue,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { codedNode, t } from '../kit/messages.tsx';
import { GaugeTrack, TeamRow } from './board/board.tsx';
import { useStuck } from './board/stuck.ts';
import { n } from './figures.ts';
import { type BattleNames, namesOf } from './names.ts';
import { Luck } from './results/luck.tsx';
import { SpeedRoll } from './results/speed-roll.tsx';
import { FightSummary } from './results/summary.tsx';
import { focusOf, unitsOf } from './step-focus.ts';
import { captionNode, captionOf } from './steps/captions.ts';
import { StepControls } from './steps/controls.tsx';
import { nearest } from './steps/groups.ts';
import { Turns } from './steps/turns.tsx';
import './BattleLog.css';

/** After so long, what came into sight has its true height. */
const SETTLED_MS = 50;

export function BattleLog({ log }: { log: BattleLogView }) {
  return log.steps.length === 0 ? (
    <p className="mute">{t('battle.empty')}</p>
  ) : (
    <Fight key={log.matchId} log={log} />
  );
}

/** Where a player types, the arrow keys move the cursor. */
function ownsArrowKeys(target: EventTarget): boolean {
  return target instanceof HTMLInputElement && target.type !== 'range' && target.type !== 'checkbox';
}

function Fight({ log }: { log: BattleLogView }) {
  const names = useMemo(() => namesOf(log), [log]);
  const all = useMemo(() => log.steps.map(({ index }) => index), [log]);
  const chances = useMemo(() => all.filter((index) => log.steps[index]!.chance.length > 0), [all, log]);
  const [selected, setSelected] = useState(0);
  const [wantsChances, setWantsChances] = useState(false);
  const [showHidden, setShowHidden] = useState(false);
  const moved = useRef(false);
  /** Where the selected row was in sight, in px from the top, when the player chose which steps and effects are shown. */
  const held = useRef<number | null>(null);
  const rows = useRef(new Map<number, HTMLElement>());
  const board = useRef<HTMLDivElement>(null);
  const edge = useRef<HTMLLIElement>(null);
  const stuck = useStuck(board, edge);
  // What the player sees first comes first: the board and the steps stand below it.
  const drawsRest = useDeferredValue(true, false);

  const chanceOnly = wantsChances && chances.length > 0;
  const shown = chanceOnly ? chances : all;
  const position = Math.max(0, shown.indexOf(selected));
  const step = log.steps[selected]!;

  const go = useCallback(
    (index: number | undefined) => {
      if (index === undefined) return;
      moved.current = true;
      setSelected(Math.max(0, Math.min(all.length - 1, index)));
    },
    [all],
  );
  const move = (delta: number) => go(shown[Math.max(0, Math.min(shown.length - 1, position + delta))]);

  useLayoutEffect(() => {
    if (!moved.current) return;
    const show = () => rows.current.get(selected)?.scrollIntoView({ block: 'nearest' });
    show();
    // After a leap, turns that come into sight for the first time may push the row over the edge again.
    const again = setTimeout(show, SETTLED_MS);
    return () => clearTimeout(again);
  }, [selected]);

  // What comes or goes above the selected row moves it nowhere.
  useLayoutEffect(() => {
    const row = rows.current.get(selected);
    if (held.current !== null && row !== undefined)
      row.closest('.pane')?.scrollBy(0, row.getBoundingClientRect().top - held.current);
    held.current = null;
  });

  function hold(): void {
    const top = rows.current.get(selected)?.getBoundingClientRect().top ?? -1;
    held.current = top >= 0 && top < innerHeight ? top : null;
  }
  function filterChances(on: boolean): void {
    hold();
    setWantsChances(on);
    if (on && !chances.includes(selected)) go(nearest(chances, selected));
  }
  function filterEffects(on: boolean): void {
    hold();
    setShowHidden(on);
  }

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
        return;
    }
    event.preventDefault();
  }

  const focus = focusOf(step);
  const team = { before: unitsOf(log.steps[selected - 1]), log, focus, showHidden, names };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset does not hold a page's worth of content
    <div className="battle-log" role="group" aria-label={t('battle.log.aria')} onKeyDown={onKeyDown}>
      <div className="battle-analyses">
        <Results log={log} names={names} />
        {drawsRest && log.opening !== null && <Opening opening={log.opening} names={names} />}
      </div>
      {drawsRest && (
        <>
          <StepControls
            position={position}
            count={shown.length}
            onMove={move}
            onScrub={(place) => go(shown[place])}
            caption={captionNode(captionOf(step, names))}
            chanceOnly={chanceOnly}
            hasChances={chances.length > 0}
            onChanceOnly={filterChances}
            showHidden={showHidden}
            onShowHidden={filterEffects}
          />
          <div ref={board} className="battle-board" data-stuck={stuck || undefined}>
            <GaugeTrack step={step} focus={focus} names={names} />
            <TeamRow side="self" team={step.board.self} {...team} />
            <TeamRow side="opponent" team={step.board.opponent} {...team} />
          </div>
          <div className="battle-asides">
            <Issues log={log} />
            {chanceOnly && (
              <p className="dim">{t('battle.filtered', { n: chances.length, total: n(log.steps.length) })}</p>
            )}
          </div>
        </>
      )}
      <ol className="turns">
        {drawsRest && (
          <Turns
            steps={log.steps}
            chanceOnly={chanceOnly}
            selected={selected}
            names={names}
            showHidden={showHidden}
            rows={rows.current}
            onSelect={go}
          />
        )}
        <li ref={edge} className="battle-edge" aria-hidden="true" />
      </ol>
    </div>
  );
}

/** Drawn once, like the opening: no selection changes what the fight came to. */
const Results = memo(function Results({ log, names }: { log: BattleLogView; names: BattleNames }) {
  return (
    <>
      <FightSummary log={log} names={names} />
      <Luck log={log} names={names} />
    </>
  );
});

const Opening = memo(SpeedRoll);

/** What was not read or does not add up, and what is known to look odd. */
const Issues = memo(function Issues({ log }: { log: BattleLogView }) {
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
