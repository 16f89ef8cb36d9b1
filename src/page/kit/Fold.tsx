// A section that the player can open and close.
import type { ReactNode } from 'react';
import './Fold.css';

interface FoldProps {
  title: ReactNode;
  /** A summary of the content, dimmed, after the title. */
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
