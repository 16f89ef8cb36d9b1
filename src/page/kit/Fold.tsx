// A part that the player opens when they want it.
import type { ReactNode } from 'react';
import './Fold.css';

interface FoldProps {
  title: ReactNode;
  /** What can be known without opening it, dimmer after the title. */
  readout?: ReactNode;
  children: ReactNode;
  /** Whether it is open at first. */
  open?: boolean;
  className?: string;
  [mark: `data-${string}`]: string | undefined;
}

export function Fold({ title, readout, children, open, className = '', ...marks }: FoldProps) {
  return (
    <details {...marks} className={`fold ${className}`} open={open}>
      <summary>
        <span className="fold__title">{title}</span>
        {readout !== undefined && <span className="fold__readout">{readout}</span>}
      </summary>
      <div className="fold__body">{children}</div>
    </details>
  );
}
