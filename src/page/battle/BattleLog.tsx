// A fight: its results, the board as it was at the selected step, and the list of all steps.
import type { BattleLogView } from '@orvane/shared';
import { type KeyboardEvent, memo, useCallback, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { codedNode, t } from '../kit/messages.tsx';
import { GaugeTrack, TeamRow } from './board/board.tsx';
import { n } from './figures.ts';
import { type BattleNames, namesOf } from './names.ts';
import { Luck } from './results/luck.tsx';
import { SpeedRoll } from './results/speed-roll.tsx';
import { FightSummary } from './results/summary.tsx';
import { dockBoard, followSelected, holdSelected, showSelected } from './sight.ts';
import { focusOf, unitsOf } from './step-focus.ts';
import { captionNode, captionOf } from './steps/captions.ts';
import { StepControls } from './steps/controls.tsx';
import { nearest } from './steps/groups.ts';
import { Turns } from './steps/turns.tsx';
import './BattleLog.css';

export function BattleLog({ log }: { log: BattleLogView }) {
  if (log.steps.length === 0) return <p className="mute">{t('battle.empty')}</p>;
  // The key resets the selected step when another fight is shown.
  return <Fight key={log.matchId} log={log} />;
}

/** Whether an element needs the arrow keys itself, as a text field does. Elsewhere they move between steps. */
function ownsArrowKeys(target: EventTarget): boolean {
  return target instanceof HTMLInputElement && target.type !== 'range' && target.type !== 'checkbox';
}

function Fight({ log }: { log: BattleLogView }) {
  const names = useMemo(() => namesOf(log), [log]);
  const all = useMemo(() => log.steps.map(({ index }) => index), [log]);
  const chances = useMemo(() => all.filter((index) => log.steps[index]!.chance.length > 0), [all, log]);
  const [selected, setSelected] = useState(0);
  const [chanceOnly, setChanceOnly] = useState(false);
  const [showHidden, setShowHidden] = useState(false);
  const fight = useRef<HTMLDivElement>(null);

  const shown = chanceOnly ? chances : all;
  const position = shown.indexOf(selected);
  const step = log.steps[selected]!;

  // The step has to be drawn as selected before the page can scroll to it.
  const select = useCallback((index: number) => {
    flushSync(() => setSelected(index));
    showSelected(fight.current!);
  }, []);
  /** Selects a step by its position among the shown steps. */
  function go(place: number): void {
    const index = shown[Math.max(0, Math.min(shown.length - 1, place))]!;
    flushSync(() => setSelected(index));
    followSelected(fight.current!);
  }

  function filterChances(on: boolean): void {
    holdSelected(fight.current!, () => {
      setChanceOnly(on);
      if (on) setSelected(nearest(chances, selected));
    });
  }
  const filterEffects = (on: boolean) => holdSelected(fight.current!, () => setShowHidden(on));

  function onKeyDown(event: KeyboardEvent): void {
    if (ownsArrowKeys(event.target)) return;
    switch (event.key) {
      case 'ArrowRight':
      case 'ArrowDown':
        go(position + 1);
        break;
      case 'ArrowLeft':
      case 'ArrowUp':
        go(position - 1);
        break;
      case 'Home':
        go(0);
        break;
      case 'End':
        go(shown.length - 1);
        break;
      default:
        return;
    }
    event.preventDefault();
  }

  const focus = focusOf(step);
  const both = { before: unitsOf(log.steps[selected - 1]), log, focus, showHidden, names };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset does not hold a page's worth of content
    <div
      ref={fight}
      className="battle-log"
      role="group"
      aria-label={t('battle.log.aria')}
      onKeyDown={onKeyDown}
    >
      <Results log={log} names={names} />
      <StepControls
        position={position}
        count={shown.length}
        onGo={go}
        caption={captionNode(captionOf(step, names))}
        chanceOnly={chanceOnly}
        hasChances={chances.length > 0}
        onChanceOnly={filterChances}
        showHidden={showHidden}
        onShowHidden={filterEffects}
      />
      <div ref={dockBoard} className="battle-board">
        <GaugeTrack step={step} focus={focus} names={names} />
        <TeamRow side="self" team={step.board.self} {...both} />
        <TeamRow side="opponent" team={step.board.opponent} {...both} />
      </div>
      <div className="battle-asides">
        <Issues log={log} />
        {chanceOnly && (
          <p className="dim">{t('battle.filtered', { n: chances.length, total: n(log.steps.length) })}</p>
        )}
      </div>
      <ol className="turns">
        <Turns
          steps={log.steps}
          chanceOnly={chanceOnly}
          selected={selected}
          names={names}
          showHidden={showHidden}
          onSelect={select}
        />
      </ol>
    </div>
  );
}

/** Memoized, as the results do not depend on the selected step. */
const Results = memo(function Results({ log, names }: { log: BattleLogView; names: BattleNames }) {
  return (
    <div className="battle-analyses">
      <FightSummary log={log} names={names} />
      <Luck log={log} names={names} />
      {log.opening !== null && <SpeedRoll opening={log.opening} names={names} />}
    </div>
  );
});

/** What could not be read in the fight, damage that does not add up, and notes on known oddities. */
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
