// The way through a fight: one step back or on, the slider, what the step was, and which steps are shown.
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
  /** Whether the fight has a step in which chance had a say. */
  hasChances: boolean;
  onChanceOnly(on: boolean): void;
  showHidden: boolean;
  onShowHidden(on: boolean): void;
}

/** The buttons keep the focus at either end of the fight, so that the keys go on working. */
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
