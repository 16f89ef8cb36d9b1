// A part that the player opens when they want it.
import type { ReactNode } from 'react';
import './Fold.css';

interface FoldProps {
  title: ReactNode;
  /** What can be known without opening it, dimmer after the title. */
  readout?: ReactNode;
  children: ReactNode;
  open?: boolean;
  onToggle?(open: boolean): void;
  className?: string;
}

export function Fold({ title, readout, children, open, onToggle, className = '', ...marks }: FoldProps) {
  return (
    <details
      {...marks}
      className={`fold ${className}`}
      open={open}
      onToggle={onToggle && ((event) => onToggle(event.currentTarget.open))}
    >
      <summary>
        <span className="fold__title">{title}</span>
        {readout !== undefined && <span className="fold__readout">{readout}</span>}
      </summary>
      <div className="fold__body">{children}</div>
    </details>
  );
}
