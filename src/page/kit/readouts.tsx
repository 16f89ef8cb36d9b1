// A figure with a small label above it and a note below it.
import type { ReactNode } from 'react';
import type { TipAttributes } from './tips.ts';
import './readouts.css';

interface ReadoutProps extends TipAttributes {
  label: ReactNode;
  children: ReactNode;
  /** Small and dim text below the value. */
  note?: ReactNode;
  /** `hero`: the most important figure of a screen, in large letters. */
  size?: 'hero';
  /** Attributes for styles, tips and tools. */
  [mark: `data-${string}`]: string | undefined;
}

/** A row of figures, on several lines if there is no room for all. */
export function Readouts({ children }: { children: ReactNode }) {
  return <dl className="readouts">{children}</dl>;
}

export function Readout({ label, children, note, size, ...marks }: ReadoutProps) {
  return (
    <div {...marks} className="readout" data-size={size}>
      <dt>{label}</dt>
      <dd className="readout__value">{children}</dd>
      {note && <dd className="readout__note">{note}</dd>}
    </div>
  );
}
