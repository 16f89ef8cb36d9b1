// Buttons that only open a tip, by mouse, keyboard or touch.
import type { ReactNode } from 'react';
import { SpokenTip, type TipContent, tipProps, tipText } from '../kit/tips.ts';
import './TipButton.css';

interface TipButtonProps {
  tip: TipContent;
  children: ReactNode;
  className?: string;
  /** What a screen reader says after the button's text. By default the tip without its title. */
  spoken?: TipContent;
  /** Marks for styles and tools. */
  [mark: `data-${string}`]: string | undefined;
}

export function TipButton({ tip, spoken, children, className = '', ...marks }: TipButtonProps) {
  return (
    <>
      <button
        type="button"
        {...marks}
        className={`tip-button ${className}`}
        {...tipProps({ ...tip, pin: true })}
      >
        {children}
      </button>
      <SpokenTip tip={spoken ?? { ...tip, title: null }} />
    </>
  );
}

/** A "?" with a tip that explains the text beside it. */
export function HelpMark({ tip }: { tip: TipContent }) {
  return (
    <button type="button" className="help-mark" {...tipProps({ ...tip, pin: true })}>
      <span aria-hidden="true">?</span>
      <span className="spoken">{tipText(tip)}</span>
    </button>
  );
}
