// The controls of a fight: back, forward, a slider, the selected step's caption, and which steps to show.
import type { ReactNode } from 'react';
import { Button, Check, Slider } from '../../kit/controls.tsx';
import { t } from '../../kit/messages.tsx';
import { tipProps } from '../../kit/tips.ts';
import './controls.css';

interface StepControlsProps {
  /** The place of the selected step among those shown. */
  position: number;
  /** How many steps are shown. */
  count: number;
  onGo(position: number): void;
  caption: ReactNode;
  chanceOnly: boolean;
  /** Whether chance decided something in any step of the fight. */
  hasChances: boolean;
  onChanceOnly(on: boolean): void;
  showHidden: boolean;
  onShowHidden(on: boolean): void;
}

/** The disabled buttons at either end of the fight keep the focus, so that the arrow keys still work. */
export function StepControls(props: StepControlsProps) {
  const { position, count, onGo, hasChances } = props;
  const chanceTip = {
    title: t('battle.filter.chance.title'),
    body: t(hasChances ? 'battle.filter.chance.tip' : 'battle.filter.chance.none.tip'),
  };
  return (
    <div className="step-controls">
      <Button
        aria-label={t('battle.nav.previous.aria')}
        disabled={position === 0}
        onClick={() => onGo(position - 1)}
      >
        ‹
      </Button>
      <Slider max={count - 1} value={position} aria-label={t('battle.nav.scrub.aria')} onChange={onGo} />
      <Button
        aria-label={t('battle.nav.next.aria')}
        disabled={position === count - 1}
        onClick={() => onGo(position + 1)}
      >
        ›
      </Button>
      <p className="step-controls__caption" aria-live="polite">
        {props.caption}
      </p>
      <div className="step-controls__filters">
        <span {...tipProps(chanceTip)}>
          <Check checked={props.chanceOnly} disabled={!hasChances} onChange={props.onChanceOnly}>
            <span className="chance-sign" />
            {t('battle.filter.chance.label')}
          </Check>
        </span>
        <Check checked={props.showHidden} onChange={props.onShowHidden}>
          {t('battle.filter.hidden.label')}
        </Check>
      </div>
    </div>
  );
}
