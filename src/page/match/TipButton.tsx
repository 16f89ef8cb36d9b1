// Words that explain themselves: their tip opens for the pointer, for the keyboard and at a press.
import type { ReactNode } from 'react';
import { SpokenTip, type TipContent, tipProps, tipText } from '../kit/tips.ts';
import './TipButton.css';

interface TipButtonProps {
  tip: TipContent;
  children: ReactNode;
  className?: string;
  /** What is heard after the words: the tip without its title, unless the words do not say that. */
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

/** A "?" beside what it explains. */
export function HelpMark({ tip }: { tip: TipContent }) {
  return (
    <button type="button" className="help-mark" {...tipProps({ ...tip, pin: true })}>
      <span aria-hidden="true">?</span>
      <span className="spoken">{tipText(tip)}</span>
    </button>
  );
}
